import type { ConsoleLine } from '../../messages/tabs/pageEvents.ts'
import type { PageView } from '../../platform/pages/pageView.ts'

export const MAX_CONSOLE_LINES = 300
/** Marks what a recorder reports from a page. That can be what the user typed. */
const RECORDER_PREFIX = '__CORV_REC_'

const logs = new WeakMap<PageView, ConsoleLine[]>()

/** The page's newest console lines across all its documents, oldest first. */
export const consoleLogs = (page: PageView): ConsoleLine[] => [...(logs.get(page) ?? [])]

export function captureConsole(page: PageView): void {
  page.on('console-messages', lines => {
    const kept = lines.filter(({ message }) => !message.startsWith(RECORDER_PREFIX))
    logs.set(page, [...consoleLogs(page), ...kept].slice(-MAX_CONSOLE_LINES))
  })
  page.once('destroyed', () => logs.delete(page))
}
