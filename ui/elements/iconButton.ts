import { type IconName, icon } from './icon.ts'
import { make } from './make.ts'

/** `label` is its tooltip, and its name for a screen reader. */
export function iconButton(name: IconName, label: string, onClick: () => void): HTMLButtonElement {
  const element = make('button', 'icon-button', icon(name))
  Object.assign(element, { type: 'button', title: label, ariaLabel: label })
  element.addEventListener('click', onClick)
  return element
}
