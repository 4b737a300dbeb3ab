import type { TypingFault } from '../../messages/agent.ts'
import { originOf } from '../visibleText.ts'
import { writeText } from './writeText.ts'

type Field = HTMLInputElement | HTMLTextAreaElement

const TYPED = new Set(['text', 'search', 'url', 'tel', 'email', 'password', 'number', 'textarea'])
/** These have parts of their own, and take no inserted text. */
const PICKED = new Set(['date', 'time', 'datetime-local', 'month', 'week', 'range'])

const isField = (element: Element): element is Field => element.matches('input, textarea')

/** Whether a text can be written there, or a date or the like be chosen. */
export const takesText = (element: HTMLElement): boolean =>
  isField(element)
    ? !element.readOnly && !element.disabled && (TYPED.has(element.type) || PICKED.has(element.type))
    : element.isContentEditable

function announceChange(element: Element): void {
  for (const type of ['input', 'change']) element.dispatchEvent(new Event(type, { bubbles: true }))
}

export const takesInsertedText = (element: Element): element is Field =>
  isField(element) && TYPED.has(element.type)

/** Scrolls the element to the middle, and gives the point to click. */
export function bringIntoView(element: Element): { x: number; y: number } | null {
  element.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' })
  // The middle of a link that wraps can lie between its lines.
  const boxes = [...element.getClientRects()].filter(({ width, height }) => width > 0 && height > 0)
  const box = boxes.length > 1 ? boxes[0]! : element.getBoundingClientRect()
  // An element that was hidden since has its box in the page's corner, where something else is.
  if (box.width === 0 && box.height === 0) return null
  const origin = originOf(element)
  return { x: origin.x + box.x + box.width / 2, y: origin.y + box.y + box.height / 2 }
}

function pick(field: Field, text: string): 'refused' | null {
  const before = field.value
  field.value = text
  // A slider takes the nearest value that it has.
  const isOther = field.type === 'range' ? Number(field.value) !== Number(text) : field.value === ''
  if (text !== '' && isOther) {
    field.value = before
    return 'refused'
  }
  announceChange(field)
  return null
}

/**
 * Checks and inserts in one go: inserted text lands wherever the page's focus is. It replaces what the element holds, or
 * comes before or after that.
 */
export function typeInto(element: HTMLElement, text: string, adds?: 'before' | 'after'): TypingFault | null {
  if (!element.contains(document.activeElement)) element.focus()
  // A widget may be a box around the real field.
  const target = element.contains(document.activeElement) ? (document.activeElement as HTMLElement) : element
  if (!takesText(target)) return 'no-text'
  if (document.activeElement !== target) return 'no-focus'
  if (isField(target) && PICKED.has(target.type)) return pick(target, text)

  if (isField(target)) target.select()
  else getSelection()?.selectAllChildren(target)
  if (adds && isField(target))
    target.selectionStart = target.selectionEnd = adds === 'after' ? target.value.length : 0
  else if (adds === 'after') getSelection()?.collapseToEnd()
  else if (adds) getSelection()?.collapseToStart()
  if (document.activeElement !== target) return 'no-focus'
  const isInserted = writeText(text)
  const isLost = target instanceof HTMLInputElement && target.type === 'number' && target.value === ''
  return text !== '' && (!isInserted || isLost) ? 'refused' : null
}

export function chooseOptions(select: HTMLSelectElement, chosen: readonly HTMLOptionElement[]): void {
  // Two options can have the same value.
  for (const option of select.options) option.selected = chosen.includes(option)
  announceChange(select)
}
