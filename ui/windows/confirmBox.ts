import { icon } from '../elements/icon.ts'
import { make } from '../elements/make.ts'

/** A question inside an overlay, with the harmless answer as its first button. */
export function confirmBox(name: string, text: string, ...buttons: HTMLElement[]): HTMLElement {
  const box = make('div', 'corv-sd-confirm', icon('carbon:warning-alt'), make('p', '', text), ...buttons)
  box.role = 'alertdialog'
  box.ariaLabel = name
  box.ariaDescription = name === text ? null : text
  return box
}
