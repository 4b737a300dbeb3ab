import type { SyncDevice } from '../../messages/sync.ts'
import { errorLine, focusKey, textButton } from '../elements/dialogParts.ts'
import { icon } from '../elements/icon.ts'
import { make } from '../elements/make.ts'
import { type Block, makeBox, section } from './block.ts'
import { overlay, whileBusy } from './frame.ts'
import { hint, messageLine } from './parts.ts'
import { ask } from './syncStatus.ts'
import { relativeTime, timeOf } from './times.ts'

function datesOf({ created_at, last_seen_at }: SyncDevice): string {
  const added = timeOf(created_at)
  const seen = timeOf(last_seen_at)
  const parts = [
    added !== undefined && `Added ${new Date(added).toLocaleDateString()}`,
    seen !== undefined && `last seen ${relativeTime(seen)}`,
  ]
  return parts.filter(Boolean).join(' - ')
}

/** The computers that are signed in with the account. */
export function deviceList(): Block {
  let devices: SyncDevice[] | undefined
  let error = ''
  /** The device that the user is asked about. */
  let asked: number | undefined
  const line = messageLine()

  function askToRevoke(id: number): void {
    overlay.confirming?.()
    asked = id
    overlay.confirming = cancel
    box.redraw()
    focusKey(box.element, `keep:${id}`)
  }

  function cancel(): void {
    const id = asked
    asked = undefined
    overlay.confirming = undefined
    box.redraw()
    focusKey(box.element, `revoke:${id}`)
  }

  async function revoke({ id, name }: SyncDevice, button: HTMLButtonElement): Promise<void> {
    const answer = await whileBusy('revoke', button, 'Revoking...', () => ask('sync:revokeDevice', { id }))
    if (!answer) return
    cancel()
    if (answer.ok) line.say(`Signed out ${name || 'the device'}.`)
    else line.say(answer.error, true)
    load()
  }

  function question(device: SyncDevice): HTMLElement {
    const { id, current } = device
    const text = current ? 'Sign this PC out of sync?' : 'Sign this device out?'
    const className = 'button small'
    const revokeButton = textButton(`confirm:${id}`, 'Revoke', () => revoke(device, revokeButton), {
      className: `${className} danger`,
    })
    const keepButton = textButton(`keep:${id}`, 'Cancel', cancel, { className })
    return make('div', 'sync-question', make('span', '', text), revokeButton, keepButton)
  }

  function drawDevice(device: SyncDevice): HTMLElement {
    const { id, name, current } = device
    const title = make('span', '', make('bdi', '', name || 'Device'))
    if (current) title.append(make('span', 'chip', 'This device'))
    const revokeButton = textButton(`revoke:${id}`, 'Revoke', () => askToRevoke(id), {
      className: 'button small',
    })
    revokeButton.ariaLabel = `Revoke ${name || 'device'}`
    return make(
      'li',
      `sync-row${current ? ' is-current' : ''}`,
      icon('carbon:laptop'),
      make('span', 'sync-lines', title, make('small', '', datesOf(device))),
      asked === id ? question(device) : revokeButton,
    )
  }

  const box = makeBox(() => {
    if (!devices) return [hint('Loading...')]
    const none = error ? errorLine(error) : hint('No devices.')
    return [
      devices.length > 0 ? make('ul', 'sync-list', ...devices.map(drawDevice)) : none,
      textButton('refresh', 'Refresh', load, { icon: 'carbon:renew', className: 'button small' }),
    ]
  })
  box.redraw()

  async function load(): Promise<void> {
    const answer = await ask('sync:devices')
    devices = answer.ok ? answer.devices : []
    error = answer.ok ? '' : answer.error
    box.redrawBetweenPresses()
  }

  return {
    element: section('sync-sec-devices', 'Devices', 'carbon:laptop', box.element, line.element),
    load,
  }
}
