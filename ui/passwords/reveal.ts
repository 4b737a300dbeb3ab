import { icon } from '../elements/icon.ts'

/** Lets a button show and hide the characters of a password field. The result hides them again. */
export function revealWith(button: HTMLElement, field: HTMLInputElement): () => void {
  function show(isShown: boolean): void {
    field.type = isShown ? 'text' : 'password'
    button.title = isShown ? 'Hide password' : 'Show password'
    button.replaceChildren(icon(isShown ? 'carbon:view-off' : 'carbon:view'))
  }
  button.addEventListener('click', () => show(field.type === 'password'))
  show(false)
  return () => show(false)
}
