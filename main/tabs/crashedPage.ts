import { addressFor } from '../../ext/history/steps.ts'
import { errorPageFor, isErrorPage } from '../../ext/netErrors/errorPage.ts'
import type { PageView } from '../../platform/pages/pageView.ts'

/** Shows the error page wherever the page's process ends, but not in its own place, where it might end again and again. */
export function watchForCrashes(page: PageView): void {
  page.on('render-process-gone', ({ reason }) => {
    const { url } = page
    if (reason !== 'clean-exit' && !isErrorPage(url)) page.load(errorPageFor('crash', addressFor(url)))
  })
}
