import { make } from './make.ts'

/** With the key the focus finds it again after a redraw. */
export function switchButton(key: string, isOn: boolean, onClick: () => void, label = ''): HTMLButtonElement {
  const element = make('button', 'switch')
  element.dataset.key = key
  Object.assign(element, { type: 'button', role: 'switch', ariaChecked: String(isOn) })
  if (label) element.ariaLabel = label
  element.addEventListener('click', onClick)
  return element
}
