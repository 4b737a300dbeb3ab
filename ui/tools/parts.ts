import { button } from '../elements/dialog.ts'
import { type IconName, icon } from '../elements/icon.ts'
import { make } from '../elements/make.ts'

export function toolButton(caption: string, name: IconName, onClick: () => void): HTMLButtonElement {
  const element = button(caption, onClick)
  element.prepend(icon(name))
  return element
}

export const row = (...content: Node[]): HTMLElement => make('div', 'tools-row', ...content)

export interface StatusLine {
  element: HTMLElement
  say(text: string, isError?: boolean): void
}

/** Takes no room until it has something to say. */
export function statusLine(): StatusLine {
  const element = make('p', 'tools-status')
  element.role = 'status'
  return {
    element,
    say(text, isError = false) {
      element.textContent = text
      element.classList.toggle('error', isError)
    },
  }
}

/** A cancelled dialog says nothing. */
export function saySaved(
  { say }: StatusLine,
  answer: { path?: string; error?: string; canceled?: true },
): void {
  if (answer.path) say(`Saved to ${answer.path}`)
  else if (answer.error) say(answer.error, true)
}

export const hostOf = (url: string | undefined): string => URL.parse(url ?? '')?.host || 'page'
