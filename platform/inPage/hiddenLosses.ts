import { isProgramsDoing } from './keyboardLoan.ts'
import { focusedElement, hasFocusItself } from './place.ts'

/** Pages store what was typed when its field is left, also when the program has taken its last step there. */
const UNAWARE_LIMIT = 30_000

export type Loss = 'complete' | 'halfWritten'

/**
 * Menus close, and fields take leave, when they lose the focus. `loseUnnoticed` has an element lose it without the page's
 * knowledge, until it has it back or the user moves on. A text that is complete counts as changed at once.
 */
export function hideLosses(fieldLeftLate: (event: Event) => HTMLElement | undefined) {
  const unaware = new Map<EventTarget, Loss>()
  /** The engine tells of a changed text only once. */
  const untold = new WeakSet<EventTarget>()
  let timer: ReturnType<typeof setTimeout> | undefined

  function loseUnnoticed(element: EventTarget, loss: Loss): void {
    unaware.set(element, loss)
    clearTimeout(timer)
    timer = setTimeout(() => tellLosses(), UNAWARE_LIMIT)
  }

  /** Where the user and the program have one place, the focus has never left it. */
  function noticeFocus(): void {
    const element = focusedElement()
    if (element && hasFocusItself()) unaware.delete(element)
  }

  function tellChange(field: EventTarget): void {
    if (untold.delete(field)) field.dispatchEvent(new Event('change', { bubbles: true }))
  }

  function onChange(event: Event, field: EventTarget): void {
    const isLeft = !hasFocusItself() || focusedElement() !== field
    if (isLeft && (unaware.get(field) === 'halfWritten' || fieldLeftLate(event))) {
      event.stopImmediatePropagation()
      untold.add(field)
    } else untold.delete(field)
  }

  function onFocusChange(event: FocusEvent, element: EventTarget): void {
    if (unaware.has(element)) {
      event.stopImmediatePropagation()
      if (event.type === 'focusin') unaware.delete(element)
      return
    }
    if (event.type === 'blur') tellChange(element)
    if (!isProgramsDoing(event)) tellLosses(event.relatedTarget)
  }

  function tellLoss(left: EventTarget): void {
    if (!unaware.delete(left) || (hasFocusItself() && focusedElement() === left)) return
    tellChange(left)
    left.dispatchEvent(new FocusEvent('blur', { composed: true }))
    left.dispatchEvent(new FocusEvent('focusout', { bubbles: true, composed: true }))
  }

  /** Of all but the one that is about to have the focus again. */
  function tellLosses(next?: EventTarget | null): void {
    for (const left of unaware.keys()) if (left !== next) tellLoss(left)
  }

  for (const type of ['change', 'blur', 'focusout', 'focus', 'focusin']) {
    addEventListener(
      type,
      event => {
        const [target] = event.composedPath()
        if (!event.isTrusted || !target || target === window) return
        // The page gives the keyboard back to the user, who is elsewhere.
        if (type === 'blur' && isProgramsDoing(event) && !document.hasFocus())
          loseUnnoticed(target, 'complete')
        if (type === 'change') onChange(event, target)
        else onFocusChange(event as FocusEvent, target)
      },
      true,
    )
  }
  // Of what is written after that, the engine tells by itself.
  addEventListener('input', event => event.isTrusted && untold.delete(event.composedPath()[0]!), true)
  // Enter may send the form, of which the page knows only what it was told.
  addEventListener(
    'keypress',
    event => {
      const [field] = event.composedPath()
      if (event.isTrusted && event.key === 'Enter' && field instanceof HTMLInputElement) tellChange(field)
    },
    true,
  )
  return { loseUnnoticed, noticeFocus, tellLoss }
}
