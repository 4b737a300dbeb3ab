import { tabs, tasks } from '../tabState/tabState.ts'
import { urlParser } from '../util/urlParser.ts'

export interface Candidate {
  taskId: string
  tabId: string
  title: string
  /** Empty for a new tab. */
  url: string
  taskName: string
  favicon: string | undefined
  pinned: boolean
  private: boolean
  current: boolean
  lastActivity: number
}

/** Every tab of every task, the one used last first. */
export function collect(): Candidate[] {
  const newTabAddress = urlParser.parse('zuli://newtab')
  const selected = tabs.getSelected()
  const candidates = tasks.slice().flatMap((task, index) =>
    task.tabs.get().map((tab): Candidate => {
      const isNew = tab.url === '' || tab.url === newTabAddress
      return {
        taskId: task.id,
        tabId: tab.id,
        title: isNew ? 'New Tab' : tab.title || tab.url,
        url: isNew ? '' : urlParser.getSourceURL(tab.url),
        taskName: task.name || `Task ${index + 1}`,
        favicon: isNew ? undefined : tab.favicon?.url,
        pinned: tab.pinned === true,
        private: tab.private === true,
        current: tab.id === selected,
        lastActivity: tab.lastActivity || 0,
      }
    }),
  )
  return candidates.sort((a, b) => b.lastActivity - a.lastActivity)
}
