import { platform } from '../../platform/index.ts'
import { handle } from '../../platform/router.ts'
import type { NativeWindow } from '../../platform/windows/nativeWindow.ts'

/** Takes away what sites have stored for the normal tabs. The interface keeps its own storage elsewhere. */
async function clearTabSessionData(window: NativeWindow): Promise<void> {
  const page = platform.pages.create({ partition: 'persist:webcontent', window })
  try {
    await page.clearPartition()
  } finally {
    page.close()
  }
}

export function initialize(): void {
  handle('clearStorageData', (_, window) => clearTabSessionData(window))
}
