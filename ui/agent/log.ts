import type { AgentError } from '../../messages/agent.ts'
import { copyButton } from '../elements/formControls.ts'
import { make } from '../elements/make.ts'

type Role = 'user' | 'assistant' | 'thinking' | 'action' | 'note' | 'error'
type Streamed = 'assistant' | 'thinking'

const MAX_DETAIL = 4000

const element = make('div', 'agent-log')
element.role = 'log'
element.ariaLive = 'polite'

/** The entries that arriving text is appended to. */
const current = new Map<Streamed, HTMLElement>()
let isScrollDue = false
let isAtEnd = true
let height = 0

/** Once a frame: finding the end lays out the whole conversation, and text comes in hundreds of pieces a second. */
function scroll(): void {
  if (isScrollDue) return
  isScrollDue = true
  requestAnimationFrame(() => {
    isScrollDue = false
    element.scrollTop = element.scrollHeight
  })
}

element.addEventListener('scroll', () => {
  // This is told a frame later, when the view may have shrunk.
  const seen = Math.max(height, element.clientHeight)
  isAtEnd = element.scrollTop + seen > element.scrollHeight - 2
})
// A bar that opens below the page, such as that of downloads, would cover the newest entries.
new ResizeObserver(() => {
  height = element.clientHeight
  if (isAtEnd) scroll()
}).observe(element)

function add(role: Role, ...content: (string | Node)[]): HTMLElement {
  const entry = make('div', `agent-msg agent-${role}`, ...content)
  entry.dir = 'auto'
  element.append(entry)
  scroll()
  return entry
}

function details({ message, detail = '' }: Partial<AgentError>): HTMLElement {
  const copy = copyButton('Copy', () => `${message ?? ''}\n${detail}`, 1500)
  copy.classList.add('agent-error-copy')
  const text = make('pre', 'agent-error-detail', detail.slice(0, MAX_DETAIL))
  return make('details', 'agent-error-details', make('summary', '', 'Error details'), text, copy)
}

/** The conversation. Whatever it shows is plain text. */
export const log = {
  element,
  scroll,
  add,
  isEmpty: (): boolean => element.childElementCount === 0,

  append(role: Streamed, text: string): void {
    const entry = current.get(role) ?? add(role)
    current.set(role, entry)
    entry.append(text)
    scroll()
  },

  /** The next text of this kind, or of both, starts a new entry. */
  end(role?: Streamed): void {
    if (role) current.delete(role)
    else current.clear()
  },

  addError(error: Partial<AgentError>, buttons: HTMLElement[]): void {
    const card = add(
      'error',
      make('div', 'agent-error-title', error.title || "Couldn't answer"),
      make('div', 'agent-error-reason', error.message || 'Something went wrong.'),
    )
    card.role = 'alert'
    card.classList.add('small-buttons')
    if (error.detail) card.append(details(error))
    if (buttons.length > 0) card.append(make('div', 'agent-key-row agent-error-actions', ...buttons))
  },

  clear(): void {
    element.replaceChildren()
    current.clear()
  },
}
