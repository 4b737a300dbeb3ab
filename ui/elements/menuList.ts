import type { EditCommand } from '../../messages/tabs/pages.ts'
import { icon } from './icon.ts'
import { make } from './make.ts'

export interface MenuItem {
  label?: string
  /** An editing command for the field that has the focus; such an item needs no `click`. */
  role?: EditCommand
  type?: 'normal' | 'checkbox' | 'radio' | 'separator'
  checked?: boolean
  enabled?: boolean
  /** A small picture before the label, as a data address. */
  image?: string
  submenu?: MenuItem[]
  /** The keys that do the same, as people read them: "Ctrl+T". */
  shortcut?: string
  click?: (press: MouseEvent | KeyboardEvent) => void
}

const isMarked = ({ type }: MenuItem) => type === 'checkbox' || type === 'radio'

const itemOfRow = new WeakMap<Element, MenuItem>()

export const menuItem = (row: Element): MenuItem | undefined => itemOfRow.get(row)

/** One level of a menu; the sections are set apart by lines. */
export function drawMenu(sections: MenuItem[][], label?: string): HTMLElement {
  const menu = make('div', 'menu')
  menu.role = 'menu'
  menu.tabIndex = -1
  if (label) menu.ariaLabel = label
  const groups = sections.filter(section => section.length > 0)
  if (groups.flat().some(isMarked)) menu.classList.add('has-checks')
  for (const [index, section] of groups.entries()) {
    if (index > 0) menu.append(drawSeparator())
    for (const item of section) menu.append(item.type === 'separator' ? drawSeparator() : drawRow(item))
  }
  return menu
}

export const rowsOf = (menu: HTMLElement): HTMLElement[] =>
  [...menu.querySelectorAll<HTMLElement>('.menu-item')].filter(row => row.ariaDisabled !== 'true')

function drawSeparator(): HTMLElement {
  const line = make('div', 'menu-separator')
  line.role = 'separator'
  return line
}

function drawRow(item: MenuItem): HTMLElement {
  const row = make('div', 'menu-item', make('span', 'menu-label', item.label ?? ''))
  row.role = isMarked(item) ? `menuitem${item.type}` : 'menuitem'
  row.tabIndex = -1
  itemOfRow.set(row, item)
  if (item.enabled === false) row.ariaDisabled = 'true'
  if (item.image) row.prepend(Object.assign(new Image(16, 16), { src: item.image, alt: '' }))
  if (isMarked(item)) {
    row.ariaChecked = String(item.checked === true)
    row.prepend(icon(item.type === 'radio' ? 'carbon:dot-mark' : 'carbon:checkmark'))
  }
  if (item.submenu) {
    row.ariaHasPopup = 'menu'
    row.ariaExpanded = 'false'
    row.append(icon('carbon:chevron-right'))
  } else if (item.shortcut) {
    row.append(make('span', 'menu-shortcut', item.shortcut))
  }
  return row
}
