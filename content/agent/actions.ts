import type { AgentPageScript } from '../../messages/agent.ts'
import { numbered } from './snapshot.ts'

type Field = HTMLInputElement | HTMLTextAreaElement

const TYPED = new Set(['text', 'search', 'url', 'tel', 'email', 'password', 'number', 'textarea'])
/** These have parts of their own, and take no inserted text. */
const PICKED = new Set(['date', 'time', 'datetime-local', 'month', 'week'])

const isField = (element: Element): element is Field => element.matches('input, textarea')

function announceChange(element: Element): void {
  for (const type of ['input', 'change']) element.dispatchEvent(new Event(type, { bubbles: true }))
}

export const locate: AgentPageScript['locate'] = id => {
  const element = numbered(id)
  if (!element) return null
  element.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' })
  // The middle of a link that wraps can lie between its lines.
  const boxes = [...element.getClientRects()].filter(({ width, height }) => width > 0 && height > 0)
  const box = boxes.length > 1 ? boxes[0]! : element.getBoundingClientRect()
  // An element that was hidden since has its box in the page's corner, where something else is.
  if (box.width === 0 && box.height === 0) return null
  return { x: box.x + box.width / 2, y: box.y + box.height / 2, tag: element.tagName.toLowerCase() }
}

function pick(field: Field, text: string): 'refused' | null {
  const before = field.value
  field.value = text
  if (text !== '' && field.value === '') {
    field.value = before
    return 'refused'
  }
  announceChange(field)
  return null
}

/** Checks and inserts in one go: inserted text lands wherever the page's focus is. */
export const typeText: AgentPageScript['typeText'] = (id, text) => {
  const element = numbered(id)
  if (!element) return 'gone'
  if (!element.contains(document.activeElement)) element.focus()
  // A widget may be a box around the real field.
  const target = element.contains(document.activeElement) ? (document.activeElement as HTMLElement) : element
  const takesText = isField(target)
    ? !target.readOnly && !target.disabled && (TYPED.has(target.type) || PICKED.has(target.type))
    : target.isContentEditable
  if (!takesText) return 'no-text'
  if (document.activeElement !== target) return 'no-focus'
  if (isField(target) && PICKED.has(target.type)) return pick(target, text)

  if (isField(target)) target.select()
  else getSelection()?.selectAllChildren(target)
  if (document.activeElement !== target) return 'no-focus'
  const isInserted = document.execCommand(text === '' ? 'delete' : 'insertText', false, text)
  const isLost = target instanceof HTMLInputElement && target.type === 'number' && target.value === ''
  return text !== '' && (!isInserted || isLost) ? 'refused' : null
}

export const selectOption: AgentPageScript['selectOption'] = (id, option) => {
  const select = numbered(id)
  if (!(select instanceof HTMLSelectElement)) return `Element ${id} is not a dropdown`
  const wanted = option.toLowerCase()
  const options = [...select.options]
  const chosen =
    options.find(({ label, value }) => label.toLowerCase() === wanted || value.toLowerCase() === wanted) ??
    options.find(({ label }) => label.toLowerCase().includes(wanted))
  if (!chosen) return `No option matching that. Options: ${options.map(({ label }) => label).join(' | ')}`
  // Two options can have the same value.
  select.selectedIndex = chosen.index
  announceChange(select)
  return `Selected "${chosen.label}"`
}

export const scroll: AgentPageScript['scroll'] = direction => {
  scrollBy({ top: innerHeight * (direction === 'up' ? -0.85 : 0.85), behavior: 'instant' })
}
