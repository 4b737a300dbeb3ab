import { textButton } from '../elements/dialogParts.ts'
import { type IconName, icon } from '../elements/icon.ts'
import { make } from '../elements/make.ts'
import { type StatusLine, statusLine } from '../elements/statusLine.ts'
import { textField } from '../elements/textField.ts'
import { status } from './syncStatus.ts'

export const hint = (text: string): HTMLElement => make('p', 'sync-hint', text)

/** The account that the profile is signed in with. */
export const accountLine = (): HTMLElement =>
  make('p', 'sync-account', icon('carbon:user-avatar'), make('span', '', status.email ?? 'Signed in'))

export function remark(text: string, picture: 'carbon:warning-alt' | 'carbon:information'): HTMLElement {
  const isWarning = picture === 'carbon:warning-alt'
  return make('p', `sync-remark${isWarning ? ' is-warning' : ''}`, icon(picture), make('span', '', text))
}

/** Comes into sight whenever it gets a text, unless the user has gone on in another section. */
export function messageLine(): StatusLine {
  const { element, say } = statusLine('sync-message')
  return {
    element,
    say(text, isError) {
      say(text, isError)
      const section = document.activeElement?.closest('.sync-section')
      if (text && (!section || section.contains(element))) element.scrollIntoView({ block: 'nearest' })
    },
  }
}

interface FieldOptions {
  type: 'email' | 'password' | 'text' | 'url'
  maxLength: number
  autocomplete?: 'current-password' | 'new-password'
  placeholder?: string
  hint?: string
}

export function field(id: string, caption: string, { hint: text, ...options }: FieldOptions) {
  const input = textField({ id, ...options })
  const label = make('label', '', caption)
  label.htmlFor = id
  const element = make('div', 'sync-field', label, input)
  if (text) {
    const line = hint(text)
    line.id = `${id}-hint`
    input.setAttribute('aria-describedby', line.id)
    element.append(line)
  }
  return { element, input, label }
}

interface ActionLook {
  icon?: IconName
  kind?: 'primary' | 'danger'
}

/** A button that others find by its id. */
export function action(id: string, caption: string, onClick: () => void, { icon, kind }: ActionLook = {}) {
  const element = textButton(id, caption, onClick, { icon, className: kind ? `button ${kind}` : 'button' })
  element.id = id
  return element
}

/** The button that submits its form. */
export function submitButton(id: string, caption: string, picture: IconName): HTMLButtonElement {
  const element = action(id, caption, () => {}, { icon: picture, kind: 'primary' })
  element.type = 'submit'
  return element
}

/** `line` tells what is wrong with what was submitted, until the user changes it. */
export function form(
  id: string,
  line: StatusLine,
  onSubmit: () => void,
  ...content: Node[]
): HTMLFormElement {
  const element = make('form', 'sync-form', ...content)
  Object.assign(element, { id, noValidate: true, autocomplete: 'off' })
  element.addEventListener('submit', event => {
    event.preventDefault()
    onSubmit()
  })
  element.addEventListener('input', () => line.say(''))
  return element
}

export const actions = (...buttons: HTMLElement[]): HTMLElement => make('div', 'sync-actions', ...buttons)

export function checkBox(id: string, caption: string) {
  const box = make('input')
  Object.assign(box, { type: 'checkbox', id })
  return { element: make('label', 'check', box, make('span', '', caption)), box }
}

/** What unfolds when it is asked for. */
export const details = (caption: string, ...content: Node[]): HTMLDetailsElement =>
  make('details', 'sync-details', make('summary', '', caption), make('div', '', ...content))
