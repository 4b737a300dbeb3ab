import type { Outcome } from '../../messages/define.ts'
import { swallow } from '../util/debug.ts'
import { make, plainButton } from './make.ts'
import { textField } from './textField.ts'

const formButton = (className: string, text: string, onClick?: () => void): HTMLButtonElement =>
  onClick ? plainButton(className, onClick, text) : make('button', className, text)

/** Without `onClick` it submits its form. */
export const primaryButton = (text: string, onClick?: () => void): HTMLButtonElement =>
  formButton('button primary agent-primary', text, onClick)

export const secondaryButton = (text: string, onClick: () => void): HTMLButtonElement =>
  plainButton('button agent-secondary', onClick, text)

/** Without `onClick` it submits its form. */
export const dangerButton = (text: string, onClick?: () => void): HTMLButtonElement =>
  formButton('button danger', text, onClick)

/** It only asks. */
export const deleteButton = (onClick: () => void): HTMLButtonElement =>
  plainButton('button agent-delete', onClick, 'Delete')

/** Says "Copied" for a while after a click. */
export function copyButton(
  text: string,
  getText: () => string | Promise<string>,
  time = 2000,
): HTMLButtonElement {
  let timer: ReturnType<typeof setTimeout> | undefined
  async function copy(): Promise<void> {
    const copied = await getText()
    if (!copied) return
    await navigator.clipboard.writeText(copied)
    element.textContent = 'Copied'
    clearTimeout(timer)
    timer = setTimeout(() => element.replaceChildren(text), time)
  }
  const element = secondaryButton(text, () => copy().catch(swallow))
  return element
}

export const input = (type: 'text' | 'password', placeholder = ''): HTMLInputElement =>
  textField({ type, placeholder, className: 'field agent-key-input' })

/** Enter begins a new line in it. */
export const textArea = (placeholder: string): HTMLTextAreaElement =>
  Object.assign(make('textarea', 'agent-input'), { rows: 3, placeholder })

type Choice = [value: string, text: string]

export function setChoices(element: HTMLSelectElement, choices: Choice[], chosen?: string): void {
  element.replaceChildren(...choices.map(([value, text]) => new Option(text, value, false, value === chosen)))
}

export function select(choices: Choice[] = []): HTMLSelectElement {
  const element = make('select', 'field agent-key-input')
  setChoices(element, choices)
  return element
}

export const field = (caption: string, control: HTMLElement): HTMLLabelElement =>
  make('label', 'agent-field', make('span', '', caption), control)

/** Enter in it does not send its form, which would run a skill or delete the saved API key. */
export function bareCheckBox(): HTMLInputElement {
  const box = Object.assign(make('input'), { type: 'checkbox' })
  box.addEventListener('keydown', event => event.key === 'Enter' && event.preventDefault())
  return box
}

export function checkBox(
  caption: string,
  checked: boolean,
  onChange: (isOn: boolean) => void,
): HTMLLabelElement {
  const box = Object.assign(bareCheckBox(), { checked })
  box.addEventListener('change', () => onChange(box.checked))
  return make('label', 'agent-check check', box, make('span', '', caption))
}

/** One record of a list, with a short fact opposite its name. */
export function card(
  { id, name, aside }: { id: string; name: string; aside: string },
  ...content: HTMLElement[]
): HTMLElement {
  const top = make('div', 'agent-card-top', make('strong', '', name), make('span', 'agent-hint', aside))
  const element = make('div', 'agent-card', top, ...content)
  element.dataset.id = id
  return Object.assign(element, { role: 'group', ariaLabel: name })
}

/** Sends a form once at a time, and says in its status line why it was refused. */
export function onSubmit(form: HTMLFormElement, status: HTMLElement, send: () => Promise<Outcome>): void {
  let isSending = false
  form.noValidate = true
  form.addEventListener('submit', async event => {
    event.preventDefault()
    if (isSending) return
    isSending = true
    const outcome = await send().finally(() => {
      isSending = false
    })
    status.textContent = outcome.ok ? '' : outcome.error
    if (!outcome.ok) status.scrollIntoView({ block: 'nearest' })
  })
}

export const row = (...controls: HTMLElement[]): HTMLElement => make('div', 'agent-key-row', ...controls)

export const hint = (text = ''): HTMLElement => make('p', 'agent-hint', text)
