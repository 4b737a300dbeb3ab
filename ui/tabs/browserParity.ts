import { toast } from '../elements/toast.ts'
import { tabBar } from '../navbar/tabBar.ts'
import { tabs, tasks } from '../tabState/tabState.ts'
import { urlParser } from '../util/urlParser.ts'
import { isErrorPage } from '../webviews/errorPage.ts'
import { tabRecord, webviews } from '../webviews/webviews.ts'
import { browserUI } from './browserUI.ts'

/** Tries the failed address again; false when the tab does not show the error page. */
function retry(tabId: string): boolean {
  const url = tabRecord(tabId)?.url ?? ''
  if (!isErrorPage(url)) return false
  webviews.update(tabId, urlParser.getSourceURL(url))
  return true
}

/** Small things that every browser does with a tab. */
export const browserParity = {
  reload(tabId: string): void {
    if (!retry(tabId)) webviews.call(tabId, 'reload')
  },

  /** Asks the server for everything anew. */
  hardReload(tabId: string): void {
    if (!retry(tabId)) webviews.call(tabId, 'reloadIgnoringCache')
  },

  /** The address whose source can be shown; nothing for a page that has none. */
  sourceURLFor(tabId: string): string | undefined {
    const url = urlParser.getSourceURL(tabRecord(tabId)?.url ?? '')
    return /^(?:https?|file):/.test(url) ? url : undefined
  },

  viewSource(tabId: string): void {
    const url = browserParity.sourceURLFor(tabId)
    if (url === undefined) {
      toast('This page has no source to show.', true)
      return
    }
    const sourceTab = tabs.add({ url: `view-source:${url}`, private: tabRecord(tabId)?.private })
    browserUI.addTab(sourceTab, { enterEditMode: false })
  },

  togglePin(tabId: string): void {
    const task = tasks.getTaskContainingTab(tabId)
    if (!task) return
    task.tabs.setPinned(tabId, !task.tabs.get(tabId)?.pinned)
    if (task.tabs !== tabs) return
    tabBar.updateAll()
    // A pinned tab is there to be used at once.
    if (tabs.get(tabId)?.pinned && !webviews.hasViewForTab(tabId)) webviews.add(tabId)
  },

  pinnedCloseBlocked: (): void => toast('This tab is pinned. Unpin it (right-click the tab) to close it.'),
}
