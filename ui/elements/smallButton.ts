import { button } from './dialog.ts'
import { type IconName, icon } from './icon.ts'

interface Extras {
  icon?: IconName
  title?: string
}

/** For rows and bars with many of them. */
export function smallButton(
  caption: string,
  onClick: () => void,
  { icon: name, title }: Extras = {},
): HTMLButtonElement {
  const element = button(caption, onClick)
  element.classList.add('small')
  if (name) element.prepend(icon(name))
  if (title) element.title = title
  return element
}
