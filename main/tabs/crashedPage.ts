import { shownBy } from '../../ext/history/steps.ts'
import { errorPageFor } from '../../ext/netErrors/errorPage.ts'
import type { PageView } from '../../platform/pages/pageView.ts'

/** Shows the error page wherever the page's process ends. */
export function watchForCrashes(page: PageView): void {
  page.on('render-process-gone', ({ reason }) => {
    if (reason !== 'clean-exit') page.load(errorPageFor('crash', shownBy(page.url) ?? page.url))
  })
}
