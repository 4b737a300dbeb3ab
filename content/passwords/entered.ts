import { inputsIn, isPassword } from './fields.ts'
import { noteText, noteTexts } from './passwordText.ts'

/** The last key or choice in any field. */
let change: Event | undefined
let last: HTMLInputElement | undefined
const typedInto = new WeakSet<HTMLInputElement>()
const filledInto = new WeakSet<HTMLInputElement>()

/** Whether the page is just being told of a key or a choice. */
export const isChanging = (): boolean => Boolean(change?.eventPhase)

/** By the user, not by a program. */
export const isTyped = (field: HTMLInputElement): boolean => typedInto.has(field)

/** With a saved password. */
export function noteFilled(field: HTMLInputElement): void {
  filledInto.add(field)
}

export const isTypedOrFilled = (field: HTMLInputElement): boolean => isTyped(field) || filledInto.has(field)

/** The password that was entered last, as long as it stands there. */
export const getLastEntered = (): HTMLInputElement | undefined =>
  last?.value && last.checkVisibility() ? last : undefined

/** Calls back for each change of a password, with what it has happened in. */
export function followPasswords(onEntered: (path: EventTarget[], isFirst: boolean) => void): void {
  function note(event: Event): void {
    change = event
    const path = event.composedPath()
    const [field] = path
    if (!(field instanceof HTMLInputElement)) return
    if (event.isTrusted) typedInto.add(field)
    if (!isPassword(field)) return
    const isFirst = !last
    last = field
    noteText(field)
    onEntered(path, isFirst)
  }
  for (const type of ['input', 'change']) addEventListener(type, note, true)

  const notePress = () => noteTexts(getLastEntered() ? inputsIn(document).filter(isPassword) : [])
  // The first click of a double one may have sent the form.
  addEventListener('mousedown', event => event.isTrusted && event.detail < 2 && notePress(), true)
  addEventListener(
    'keydown',
    event => event.isTrusted && !event.repeat && ['Enter', ' '].includes(event.key) && notePress(),
    true,
  )
}
