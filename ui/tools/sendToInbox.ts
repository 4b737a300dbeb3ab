import { type InboxRequest, PRIVATE_TAB } from '../../messages/tools.ts'
import { toast } from '../elements/toast.ts'
import { tabs } from '../tabState/tabState.ts'
import { ipc, refusal } from '../util/ipc.ts'

export const toastSent = (count: number): void => toast(`Sent to Claude Code inbox (${count})`)

export async function sendToInbox(request: InboxRequest): Promise<void> {
  const answer = await ipc.invoke('tools:inbox-add', request).catch(refusal)
  if ('error' in answer) toast(answer.error || 'Could not send to Claude Code.', true)
  else toastSent(answer.count)
}

/** Sends the selected tab. */
export function sendToClaude(kind: 'page' | 'url-console'): void {
  const tab = tabs.get(tabs.getSelected() ?? '')
  if (!tab?.url) toast('Open a page first.', true)
  else if (tab.private) toast(PRIVATE_TAB, true)
  else sendToInbox({ kind, tabId: tab.id })
}
