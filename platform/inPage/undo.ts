import { isProgramsDoing } from './keyboardLoan.ts'
import { focusedElement } from './place.ts'

/**
 * The engine keeps one row of edits for the whole document. The user's undo would take back what a program has written
 * in another field since, and lead them there with their next words.
 */
export function keepUndoInPlace(): void {
  const programsFields = new WeakSet<EventTarget>()

  addEventListener(
    'input',
    event => {
      const [field] = event.composedPath()
      if (!event.isTrusted || !field) return
      if (isProgramsDoing(event)) programsFields.add(field)
      else programsFields.delete(field)
    },
    true,
  )
  addEventListener(
    'beforeinput',
    event => {
      const [field] = event.composedPath()
      const isElsewhere = field !== undefined && programsFields.has(field) && field !== focusedElement()
      if (event.isTrusted && event.inputType === 'historyUndo' && isElsewhere) event.preventDefault()
    },
    true,
  )
}
