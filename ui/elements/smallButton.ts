import { button } from './dialog.ts'
import type { IconName } from './icon.ts'

interface Extras {
  icon?: IconName
  title?: string
}

/** For rows and bars with many of them. */
export function smallButton(
  caption: string,
  onClick: () => void,
  { icon, title }: Extras = {},
): HTMLButtonElement {
  const element = button(caption, onClick, icon)
  element.classList.add('small')
  if (title) element.title = title
  return element
}
