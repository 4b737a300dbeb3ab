import type { BotEvent, PausedChat } from '../../messages/pageBot.ts'
import { link } from '../elements/dialogParts.ts'
import { make } from '../elements/make.ts'
import { startRecord } from '../util/ipc.ts'

export const CHANNEL_NAMES: Record<string, string> = {
  messenger: 'Messenger',
  instagram: 'Instagram',
  website: 'Website',
  email: 'Gmail',
}
const EVENT_NAMES: Record<string, string> = {
  draft: 'Draft',
  reply: 'Sent',
  human_takeover: 'Team replied',
  error: 'Error',
  skipped: 'Skipped',
  resumed: 'Resumed',
}

const GAP = '  ·  '
export const withBlank = (time: string): string => time.replace('T', ' ')

function eventItem(event: BotEvent): HTMLElement {
  const { at, type, channel, customer, needs_human, customer_message, reply, error } = event
  const facts = [
    withBlank(at),
    EVENT_NAMES[type] ?? type,
    CHANNEL_NAMES[channel] ?? channel,
    customer,
    needs_human ? 'needs a person' : '',
  ]
  const text = customer_message ? `“${customer_message}” → ${reply}` : error || reply
  const item = make(
    'li',
    'bot-event',
    make('small', '', facts.filter(Boolean).join(GAP)),
    make('p', '', text),
  )
  item.classList.toggle('is-failed', type === 'error')
  item.classList.toggle('is-handed-over', needs_human)
  return item
}

export const renderEvents = (events: readonly BotEvent[]): HTMLElement[] =>
  events.length > 0
    ? events.map(eventItem)
    : [make('li', 'corv-sd-muted', 'Nothing yet. Activity appears here once the bot is running.')]

/** `resume` is given the button that was pressed. */
export function renderPaused(
  chats: readonly PausedChat[],
  resume: (button: HTMLButtonElement, ids: string[]) => void,
): HTMLElement[] {
  const time = (until: string) =>
    new Date(until).toLocaleTimeString(startRecord.language, { hour: 'numeric', minute: '2-digit' })

  const rows = chats.map(({ id, customer, channel, group, reason, until }) => {
    const place = [CHANNEL_NAMES[channel] ?? channel, group].filter(Boolean).join(' · ')
    const detail = `${place}${GAP}${reason}, paused until ${time(until)}`
    const button = make('button', 'button small', 'Resume now')
    button.addEventListener('click', () => resume(button, [id]))
    return make(
      'li',
      'bot-item',
      make('span', '', make('strong', '', customer || 'Customer'), ` ${detail}`),
      button,
    )
  })
  if (chats.length < 2) return rows
  const all = link('Resume all', () =>
    resume(
      all,
      chats.map(({ id }) => id),
    ),
  )
  return [...rows, make('li', '', all)]
}
