import { clock, day } from '../../ext/clock/clock.ts'
import { addressFor } from '../../ext/history/steps.ts'
import type { Capture } from '../../messages/tools.ts'
import { agentPanel } from '../agentPanel/agentPanel.ts'
import { button } from '../elements/dialog.ts'
import { make } from '../elements/make.ts'
import { toast } from '../elements/toast.ts'
import { tabs } from '../tabState/tabState.ts'
import { ipc, refusal } from '../util/ipc.ts'
import { makeOverlay } from '../windows/houseOverlay.ts'
import { hostOrPage, row, saySaved, statusLine } from './parts.ts'
import { toastSent } from './sendToInbox.ts'

const PRIVATE = 'Private tab: the screenshot can be copied or saved, but not sent.'

const stamp = (time: number) => `${day(time).replaceAll('-', '')}-${clock(time).replaceAll(':', '')}`

export function openPreview(capture: Capture, tabId: string): void {
  const { id, dataUrl, width, height, note, isUnexpected } = capture
  const tab = tabs.get(tabId)
  const host = hostOrPage(addressFor(tab?.url ?? ''))
  const status = statusLine()
  const overlay = makeOverlay({
    id: 'shot-preview',
    title: 'Screenshot',
    icon: 'carbon:camera',
    width: 760,
    closeLabel: 'Close',
    onClose: () => ipc.send('tools:drop-image', { id }),
  })

  async function copy(): Promise<void> {
    const answer = await ipc.invoke('tools:copy-image', { id }).catch(refusal)
    if ('error' in answer) status.say(answer.error || 'Could not copy.', true)
    else status.say('Copied to the clipboard.')
  }

  async function save(): Promise<void> {
    const suggestedName = `corvella-${host}-${stamp(Date.now())}.png`
    saySaved(status, await ipc.invoke('tools:save-image', { id, suggestedName }).catch(refusal))
  }

  async function sendToAgent(): Promise<void> {
    const answer = await ipc.invoke('tools:model-image', { tabId, id }).catch(refusal)
    if ('error' in answer) return status.say(answer.error || 'Could not send.', true)
    // A second press, or a close while the picture was made smaller.
    if (!overlay.isOpen()) return
    overlay.close()
    const isTaken = await agentPanel.attachImage(answer.dataUrl, `Screenshot of ${host}`)
    if (isTaken && answer.note) toast(answer.note)
  }

  async function sendToInbox(): Promise<void> {
    const answer = await ipc
      .invoke('tools:inbox-add', { kind: 'screenshot', tabId, data: { id } })
      .catch(refusal)
    if ('error' in answer) return status.say(answer.error || 'Could not send.', true)
    overlay.close()
    toastSent(answer.count)
  }

  const buttons = row(button('Copy', copy, 'carbon:copy'), button('Save PNG', save, 'carbon:download'))
  overlay.show()
  if (tab?.private) overlay.body.append(make('p', 'corv-sd-muted', PRIVATE))
  else {
    buttons.append(
      button('Send to agent', sendToAgent, 'carbon:magic-wand'),
      button('Send to Claude Code', sendToInbox, 'carbon:send'),
    )
  }
  overlay.body.append(
    Object.assign(make('img', 'shot-picture'), {
      src: dataUrl,
      alt: `Screenshot of ${tab?.title || 'the page'}`,
    }),
    make('p', 'corv-sd-muted', `${width} x ${height} px${note && `. ${note}`}`),
    buttons,
    status.element,
  )
  // The space of a sentence must not press a button.
  if (isUnexpected) overlay.body.closest('dialog')?.focus()
  else overlay.focusFirst()
}
