import { make } from './make.ts'

export interface StatusLine {
  element: HTMLElement
  say(text: string, isError?: boolean): void
}

/** Read out whenever it gets a text. */
export function statusLine(className: string): StatusLine {
  const element = make('p', className)
  element.role = 'status'
  return {
    element,
    say(text, isError = false) {
      element.textContent = text
      element.classList.toggle('error', isError)
    },
  }
}
