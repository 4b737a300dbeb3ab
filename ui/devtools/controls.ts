import { button } from '../elements/dialog.ts'

export function smallButton(caption: string, title: string, onClick: () => void): HTMLButtonElement {
  const element = button(caption, onClick)
  element.classList.add('small')
  if (title) element.title = title
  return element
}

/** Its changes are read out. */
export const live = <Live extends HTMLElement>(element: Live): Live =>
  Object.assign(element, { ariaLive: 'polite' })
