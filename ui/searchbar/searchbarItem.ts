import { type IconName, icon } from '../elements/icon.ts'
import { make } from '../elements/make.ts'
import { setPicture } from '../util/pictures.ts'
import { keyboardNavigationHelper } from './keyboardNavigationHelper.ts'

/** A row of the result list. Also the task overlay and the bookmarks list draw theirs from such a record. */
export interface SearchbarItem {
  title?: string
  secondaryText?: string
  /** Small texts before the secondary text; the last of the list stands first. */
  metadata?: readonly string[]
  icon?: IconName
  /** The address of a picture at the start of the row. */
  image?: string
  /** The address of a small picture that stands in place of the icon. */
  iconImage?: string
  /** Any colour of a style sheet, shown as a round swatch. */
  colorCircle?: string
  /** A text under the title. */
  descriptionBlock?: string
  /** Words in lower case that stand out in the description. */
  highlightedTerms?: readonly string[]
  /** Where the description comes from. */
  attribution?: string
  classList?: readonly string[]
  opacity?: number
  /** The row looks focused, and the arrow keys start from it, while the focus stays in the field. */
  fakeFocus?: boolean
  /** What the row opens: an address, or words as they would be typed. */
  url?: string
  click?: (event: MouseEvent) => void
  /** Lets the user remove the row, by a swipe, the middle mouse button or Shift+Delete. With false it stays. */
  delete?: (row: HTMLElement) => void | Promise<boolean>
  /** Offers the removal as a button too, in place of `button`. */
  showDeleteButton?: boolean
  button?: { icon: IconName; title?: string; fn: (button: HTMLElement) => void }
  textActionButtons?: readonly TextActionButton[]
}

export interface TextActionButton {
  text: string
  icon?: IconName
  fn?: (event: MouseEvent) => void
  /** Enter on the row presses this one. */
  default?: boolean
}

const MAX_TEXT_LENGTH = 1000
const MIN_SWIPE = 50
const MAX_SWIPE_SLOPE = 3
/** One movement of the fingers raises wheel events for a while after the row has gone. */
const PAUSE_BETWEEN_SWIPES = 700
const SLIDES_OUT_FOR = 200

let lastSwipe = performance.now()

/** Shows the stand-in, if there is one, when the picture can't be had. */
function picture(className: string, address: string, standIn?: IconName): HTMLImageElement {
  const image = make('img', className)
  image.alt = ''
  image.addEventListener('error', () => image.replaceWith(...(standIn ? [icon(standIn)] : [])))
  setPicture(image, address)
  return image
}

/** Splits a text at the terms: every second piece is one of them, as it is written there. */
export function splitAtTerms(text: string, terms: readonly string[]): string[] {
  if (terms.length === 0) return [text]
  const patterns = terms.map(term => term.replace(/\W/g, '\\$&'))
  return text.split(new RegExp(`(${patterns.join('|')})`, 'gi'))
}

function description({ descriptionBlock = '', highlightedTerms = [] }: SearchbarItem): HTMLElement {
  const pieces = splitAtTerms(descriptionBlock, highlightedTerms)
  const marked = pieces.map((piece, index) => (index % 2 === 0 ? piece : make('b', '', piece)))
  return make('span', 'description-block', ...marked)
}

function secondaryText(text: string, metadata: readonly string[] = []): HTMLElement {
  const element = make('span', 'secondary-text', text.slice(0, MAX_TEXT_LENGTH))
  for (const info of metadata) element.prepend(make('span', 'md-info', info))
  return element
}

function actionButton({ icon: name, title = '', fn }: NonNullable<SearchbarItem['button']>): HTMLElement {
  const button = make('button', 'action-button ignores-keyboard-focus', icon(name))
  Object.assign(button, { type: 'button', tabIndex: -1, title })
  button.addEventListener('click', event => {
    event.stopPropagation()
    fn(button)
  })
  return button
}

function textActionButton({ text, icon: name, fn, default: isDefault }: TextActionButton): HTMLElement {
  const button = make('button', 'action-button-horizontal', ...(name ? [icon(name)] : []), text)
  Object.assign(button, { type: 'button', tabIndex: -1 })
  if (isDefault) button.classList.add('ignores-keyboard-focus', 'default-action')
  if (fn) {
    button.addEventListener('click', event => {
      event.stopPropagation()
      fn(event)
    })
  }
  return button
}

function bindRemoval(row: HTMLElement, remove: () => Promise<void>): void {
  row.addEventListener(
    'wheel',
    ({ deltaX, deltaY }) => {
      if (deltaX <= MIN_SWIPE || Math.abs(deltaY) >= MAX_SWIPE_SLOPE) return
      const isLeaving = row.classList.contains('slides-out')
      if (isLeaving || performance.now() - lastSwipe < PAUSE_BETWEEN_SWIPES) return
      lastSwipe = performance.now()
      row.classList.add('slides-out')
      setTimeout(() => {
        remove()
        lastSwipe = performance.now()
      }, SLIDES_OUT_FOR)
    },
    { passive: true },
  )
  row.addEventListener('auxclick', event => {
    if (event.button === 1) remove()
  })
  row.addEventListener('keydown', async ({ key, shiftKey }) => {
    if (key !== 'Delete' || !shiftKey) return
    const next = keyboardNavigationHelper.neighbourOf(row)
    await remove()
    if (document.activeElement === document.body) next?.focus()
  })
}

/** Enter on a focused row or button is a click, with the same keys held. */
function clickOnEnter(event: KeyboardEvent): void {
  if (event.key !== 'Enter') return
  event.preventDefault()
  event.stopPropagation()
  const { ctrlKey, metaKey, shiftKey, altKey } = event
  event.target?.dispatchEvent(
    new MouseEvent('click', { bubbles: true, cancelable: true, ctrlKey, metaKey, shiftKey, altKey }),
  )
}

/** Draws a row. Every text of the record is shown as it is and never read as markup. */
export function createItem(item: SearchbarItem): HTMLElement {
  const row = make('div', 'searchbar-item')
  row.tabIndex = -1
  row.classList.add(...(item.classList ?? []))
  row.classList.toggle('fakefocus', item.fakeFocus === true)
  if (item.opacity) row.style.opacity = String(item.opacity)

  if (item.colorCircle) {
    const swatch = make('span', 'image color-circle')
    swatch.style.backgroundColor = item.colorCircle
    row.append(swatch)
  }
  if (item.icon && !item.iconImage) row.append(icon(item.icon))
  if (item.title) {
    const title = make('span', 'title', item.title.slice(0, MAX_TEXT_LENGTH))
    title.classList.toggle('wide', !item.secondaryText)
    row.append(title)
  }
  if (item.secondaryText) row.append(secondaryText(item.secondaryText, item.metadata))
  if (item.image) row.prepend(picture('image', item.image))
  if (item.iconImage) row.prepend(picture('icon-image', item.iconImage, item.icon))

  const block = item.descriptionBlock ? description(item) : undefined
  if (block) row.append(block)
  if (item.attribution) (block ?? row).append(make('span', 'attribution', item.attribution))

  const remove = async () => {
    if ((await item.delete?.(row)) === false) row.classList.remove('slides-out')
    else row.remove()
  }
  if (item.delete) bindRemoval(row, remove)
  const button = item.showDeleteButton
    ? { icon: 'carbon:close' as const, title: 'Remove', fn: remove }
    : item.button
  if (button) {
    row.classList.add('has-action-button')
    row.append(actionButton(button))
  }
  if (item.textActionButtons) {
    row.append(make('span', 'text-action-button-row', ...item.textActionButtons.map(textActionButton)))
  }

  if (item.click) row.addEventListener('click', item.click)
  row.addEventListener('keydown', clickOnEnter)
  return row
}

export const createHeading = ({ text = '' }: { text?: string }): HTMLElement =>
  make('h4', 'searchbar-heading', text)
