import { TAB_PARTITION } from '../../messages/tabs/pages.ts'
import { platform } from '../../platform/index.ts'
import { handle } from '../../platform/router.ts'

export function initialize(): void {
  // Takes away what sites have stored for the normal tabs. The interface keeps its own storage elsewhere.
  handle('clearStorageData', () =>
    platform.pages.withHiddenPage(TAB_PARTITION, page => page.clearPartition()),
  )
}
