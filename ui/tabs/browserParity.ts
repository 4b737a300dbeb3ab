import { isErrorPage } from '../../ext/netErrors/errorPage.ts'
import { toast } from '../elements/toast.ts'
import { tabBar } from '../navbar/tabBar.ts'
import { tabs, tasks } from '../tabState/tabState.ts'
import { type Command, commandBus } from '../util/commandBus.ts'
import { ipc, refusal } from '../util/ipc.ts'
import { urlParser } from '../util/urlParser.ts'
import { tabRecord, webviews } from '../webviews/webviews.ts'
import { focusMode } from '../windows/focusMode.ts'
import { browserUI } from './browserUI.ts'

/** Pinned tabs load after the tab that the user is waiting for. */
const WAKE_AFTER_START = 1500
const WAKE_AFTER_SWITCH = 300

/** Small things that every browser does with a tab. */
export const browserParity = {
  reload: (tabId: string): void => webviews.call(tabId, 'reload'),

  /** Asks the server for everything anew. */
  hardReload: (tabId: string): void => webviews.call(tabId, 'reloadIgnoringCache'),

  async emptyCacheAndReload(tabId: string): Promise<void> {
    if (isErrorPage(tabRecord(tabId)?.url ?? '')) return browserParity.hardReload(tabId)
    const answer = await ipc.invoke('parity:emptyCacheAndReload', tabId).catch(refusal)
    if (!answer.ok) toast(answer.error || 'Could not empty the cache.', true)
    else if (answer.origin) toast(`Emptied cached files from ${new URL(answer.origin).host} and reloaded.`)
    else toast('Hard reloaded (this page has no site cache to empty).')
  },

  /** The address whose source can be shown; nothing for a page that has none. */
  sourceURLFor(tabId: string): string | undefined {
    const url = urlParser.getSourceURL(tabRecord(tabId)?.url ?? '')
    return /^(?:https?|file):/i.test(url) ? url : undefined
  },

  viewSource(tabId: string): void {
    const url = browserParity.sourceURLFor(tabId)
    if (url === undefined) {
      toast('This page has no source to show.', true)
      return
    }
    if (focusMode.refuses()) return
    const sourceTab = tabs.add({ url: `view-source:${url}`, private: tabRecord(tabId)?.private })
    browserUI.addTab(sourceTab, { enterEditMode: false })
  },

  setPinned(tabId: string, pinned: boolean): void {
    const task = tasks.getTaskContainingTab(tabId)
    task?.tabs.setPinned(tabId, pinned)
    if (task?.tabs !== tabs) return
    tabBar.updateAll()
    if (pinned) browserParity.wakePinned()
  },

  togglePin: (tabId: string): void => browserParity.setPinned(tabId, !tabRecord(tabId)?.pinned),

  /** A pinned tab is there to be used at once: its page loads behind the selected one. */
  wakePinned(): void {
    for (const { id, pinned } of tabs.get()) if (pinned && !webviews.hasViewForTab(id)) webviews.add(id)
  },

  pinnedCloseBlocked: (): void => toast('This tab is pinned. Unpin it (right-click the tab) to close it.'),

  initialize(): void {
    const commands = {
      'view-source': browserParity.viewSource,
      'hard-reload': browserParity.hardReload,
      'empty-cache-reload': browserParity.emptyCacheAndReload,
      'pin-tab': tabId => browserParity.setPinned(tabId, true),
      'unpin-tab': tabId => browserParity.setPinned(tabId, false),
    } satisfies Partial<Record<Command, (tabId: string) => unknown>>
    for (const [command, run] of Object.entries(commands)) {
      commandBus.handle(command as Command, ({ tabId }) => {
        const target = typeof tabId === 'string' && tabRecord(tabId) ? tabId : tabs.getSelected()
        if (target !== null) run(target)
      })
    }
    tasks.on('task-selected', () => setTimeout(browserParity.wakePinned, WAKE_AFTER_SWITCH))
    setTimeout(browserParity.wakePinned, WAKE_AFTER_START)
  },
}
