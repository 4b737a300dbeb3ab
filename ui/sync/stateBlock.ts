import { type IconName, icon } from '../elements/icon.ts'
import { make } from '../elements/make.ts'
import type { StatusLine } from '../elements/statusLine.ts'
import type { Block } from './block.ts'
import { isBusy, once, setDisabled, whileBusy } from './frame.ts'
import { accountLine, action, actions, messageLine } from './parts.ts'
import { ask, status } from './syncStatus.ts'
import { relativeTime, timeUntil } from './times.ts'

const CHIPS = {
  idle: ['On', 'carbon:checkmark-outline'],
  syncing: ['Syncing', 'carbon:renew corv-spin'],
  paused: ['Paused', 'carbon:pause-outline'],
  error: ['Error', 'carbon:warning-alt'],
} satisfies Record<string, [label: string, picture: IconName]>

const chipKey = (): keyof typeof CHIPS => {
  if (status.syncing) return 'syncing'
  return status.state in CHIPS ? (status.state as keyof typeof CHIPS) : 'idle'
}

/** Only a change is written: some of these texts are read out, and a click may be under way. */
function setText(element: HTMLElement, text: string): void {
  if (element.textContent !== text) element.textContent = text
}

function setContent(button: HTMLElement, label: string, picture: IconName): void {
  if (button.dataset.shows === label) return
  button.dataset.shows = label
  button.replaceChildren(icon(picture), make('span', '', label))
}

function lastSyncText(): string {
  if (status.syncing) return 'Syncing now...'
  return status.lastSync ? `Last synced ${relativeTime(status.lastSync)}` : 'Not synced yet'
}

/** How sync is doing, and the buttons that start and pause it. Its line is the main one of the view. */
export function stateBlock(onSynced: () => void): Block & StatusLine {
  const chip = make('span', 'chip sync-chip')
  const lastSync = make('p', 'sync-hint')
  const fault = make('span')
  fault.role = 'alert'
  const retry = make('span')
  const faultLine = make('p', 'sync-fault', fault, retry)
  const line = messageLine()
  let hasFailed = false
  let wasPaused = status.paused
  const syncButton = action('sync-now', 'Sync now', syncNow, { icon: 'carbon:renew', kind: 'primary' })
  syncButton.dataset.autofocus = ''
  const pauseButton = action('sync-pause', 'Pause', togglePause, { icon: 'carbon:pause-outline' })

  async function syncNow(): Promise<void> {
    line.say('')
    const request = once('sync-now', () => ask('sync:syncNow'))
    updateButtons()
    const answer = await request
    if (!answer) return
    if (answer.ok) line.say('Synced.')
    // What the state shows already is not said twice.
    else if (answer.error !== status.lastError) line.say(answer.error, status.state !== 'paused')
    onSynced()
  }

  async function togglePause(): Promise<void> {
    const paused = !status.paused
    const answer = await whileBusy('pause', pauseButton, paused ? 'Pausing...' : 'Resuming...', () =>
      ask('sync:pause', { paused }),
    )
    if (!answer) return
    if (!answer.ok) line.say(answer.error, true)
    else line.say(paused ? 'Sync paused. Changes on this PC are sent when you resume.' : 'Sync resumed.')
  }

  /** A later try has worked: neither the line nor a list may go on telling that the server is gone. */
  function forgetFailure(): void {
    if (line.element.classList.contains('error')) line.say('')
    onSynced()
  }

  function updateButtons(): void {
    const { paused } = status
    const syncing = status.syncing || isBusy('sync-now')
    setDisabled(syncButton, syncing || paused)
    syncButton.ariaBusy = String(syncing)
    if (syncing) setContent(syncButton, 'Syncing...', 'carbon:renew corv-spin')
    else setContent(syncButton, 'Sync now', 'carbon:renew')
    if (!isBusy('pause')) {
      if (paused) setContent(pauseButton, 'Resume', 'carbon:play-outline')
      else setContent(pauseButton, 'Pause', 'carbon:pause-outline')
    }
  }

  return {
    element: make(
      'div',
      'sync-state',
      make('div', 'sync-state-top', accountLine(), chip),
      lastSync,
      faultLine,
      actions(syncButton, pauseButton),
      line.element,
    ),
    say: line.say,
    update() {
      const key = chipKey()
      const [label, picture] = CHIPS[key]
      chip.dataset.state = key
      setContent(chip, label, picture)
      setText(lastSync, lastSyncText())
      const isFaulty = status.state === 'error'
      if (isFaulty) hasFailed = true
      else if (hasFailed && status.state === 'idle') {
        hasFailed = false
        if (!isBusy('sync-now')) forgetFailure()
      }
      const { lastError, nextRetryAt } = status
      faultLine.hidden = !isFaulty
      // A server's own words may end without a full stop.
      setText(fault, isFaulty ? (lastError ?? 'The last sync failed').replace(/(?<![.!?])$/, '.') : '')
      setText(retry, isFaulty && nextRetryAt ? ` Trying again ${timeUntil(nextRetryAt)}.` : '')
      // Another window has paused or resumed it: what was said of that here no longer holds.
      if (status.paused !== wasPaused && !isBusy('pause')) line.say('')
      wasPaused = status.paused
      updateButtons()
    },
  }
}
