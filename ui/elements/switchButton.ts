import { plainButton } from './make.ts'

/** With the key the focus finds it again after a redraw. */
export function switchButton(key: string, isOn: boolean, onClick: () => void, label = ''): HTMLButtonElement {
  const element = plainButton('switch', onClick)
  element.dataset.key = key
  Object.assign(element, { role: 'switch', ariaChecked: String(isOn) })
  if (label) element.ariaLabel = label
  return element
}
