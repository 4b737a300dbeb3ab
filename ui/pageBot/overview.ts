import { button } from '../elements/dialog.ts'
import { checkBox } from '../elements/formControls.ts'
import { make } from '../elements/make.ts'
import { ipc, refusal } from '../util/ipc.ts'
import { renderEvents, renderPaused, withBlank } from './activity.ts'
import type { Editor, Panel } from './editor.ts'
import { choice, confirmed } from './parts.ts'
import { renderUsage } from './usage.ts'
import { renderWhere } from './where.ts'

/** The running bot looks for what it is asked to resume about every ten seconds. */
const NEXT_ROUND = 12_000

const heading = (text: string) => make('h3', '', text)

function statusText({ status: { running } }: Editor): string {
  if (!running) return 'Not running.'
  const mode = running.mode === 'live' ? 'LIVE, sending replies' : 'draft mode'
  return `Running since ${withBlank(running.started)} (${mode}, started by ${running.started_by || 'unknown'}).`
}

/** The first tab: the bot itself, and what it did. */
export function createOverview(editor: Editor): Panel {
  const statusLine = make('p', 'bot-status')
  const setMode = (isDraft: boolean) => () => {
    editor.draft.dry_run = isDraft
  }
  const draftMode = choice(
    'bot-mode',
    'Draft mode',
    'Writes replies into the activity list (and Gmail drafts) without sending them. Start here.',
    setMode(true),
  )
  const liveMode = choice(
    'bot-mode',
    'Live',
    'Sends replies to customers. Turn off other auto-replies on the same channels first.',
    setMode(false),
  )
  const autostart = checkBox('Start the bot automatically when Corvella opens', false, isOn => {
    editor.draft.autostart = isOn
  })
  const startButton = button('Start bot', start)
  startButton.classList.add('primary')
  const stopButton = button('Stop bot', stop)
  const pausedList = make('ul')
  const pausedBox = make(
    'section',
    'bot-card',
    heading('Paused chats'),
    make(
      'p',
      'corv-sd-muted',
      'The bot is not answering these right now, usually because a team member replied. Resume a chat to let the bot answer it again.',
    ),
    pausedList,
  )
  const where = make('div', 'bot-where')
  const usage = make('div', 'bot-usage-box')
  const events = make('ul', 'bot-events')

  /** Shows the new state, and then how the work went. */
  async function finish(
    outcome: { ok: true } | { ok: false; error: string },
    success: string,
  ): Promise<void> {
    await editor.load()
    editor.showTab('overview')
    editor.say(outcome.ok ? success : outcome.error, !outcome.ok)
  }

  async function start(): Promise<void> {
    const { groups, dry_run } = editor.draft
    if (!groups.some(({ channels }) => Object.values(channels).includes(true))) {
      return editor.say('Switch on at least one channel in a group first (Groups & channels tab).', true)
    }
    const question = 'Start in LIVE mode? Replies will be sent to real customers.'
    if (!dry_run && !(await confirmed(question, 'Start live'))) return
    const outcome = await editor.busy(startButton, 'Starting...', async () =>
      (await editor.save()) ? ipc.invoke('pageBot:start').catch(refusal) : undefined,
    )
    if (outcome) await finish(outcome, 'The bot is running.')
  }

  async function stop(): Promise<void> {
    const outcome = await editor.busy(stopButton, 'Stopping...', () =>
      ipc.invoke('pageBot:stop').catch(refusal),
    )
    await finish(outcome, 'The bot is stopped.')
  }

  async function openLogs(): Promise<void> {
    const outcome = await ipc.invoke('pageBot:openFolder', 'logs').catch(refusal)
    if (!outcome.ok) editor.say(outcome.error, true)
  }

  async function resume(pressed: HTMLButtonElement, ids: string[]): Promise<void> {
    const ask = () => ipc.invoke('pageBot:resume', ids).catch(refusal)
    const outcome = await editor.busy(pressed, 'Resuming...', ask)
    if (!outcome.ok) return editor.say(outcome.error || 'Could not resume.', true)
    if (outcome.pending) await new Promise(resolve => setTimeout(resolve, NEXT_ROUND))
    await editor.load()
    const chats = ids.length > 1 ? 'these chats' : 'this chat'
    editor.say(`Resumed. The bot answers ${chats} again.`)
  }

  return {
    element: make(
      'div',
      'bot-panel',
      statusLine,
      make('div', 'bot-choices', draftMode.element, liveMode.element),
      autostart,
      make('div', 'bot-row', startButton, stopButton, button('Open logs folder', openLogs)),
      pausedBox,
      heading('Where it answers'),
      where,
      heading('AI usage per group (tracking only)'),
      usage,
      heading('Recent activity'),
      events,
    ),
    render() {
      const { status, draft } = editor
      statusLine.textContent = statusText(editor)
      statusLine.classList.toggle('is-on', status.running !== null)
      draftMode.radio.checked = draft.dry_run
      liveMode.radio.checked = !draft.dry_run
      autostart.querySelector('input')!.checked = draft.autostart
      pausedBox.hidden = status.paused.length === 0
      pausedList.replaceChildren(...renderPaused(status.paused, resume))
      where.replaceChildren(...renderWhere(editor))
      usage.replaceChildren(...renderUsage(status, draft))
      events.replaceChildren(...renderEvents(status.events))
    },
  }
}
