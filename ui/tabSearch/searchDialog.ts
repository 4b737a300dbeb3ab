import { openDialog } from '../elements/dialog.ts'
import { icon } from '../elements/icon.ts'
import { make } from '../elements/make.ts'
import { textField } from '../elements/textField.ts'
import { tasks } from '../tabState/tabState.ts'
import { browserUI } from '../tabs/browserUI.ts'
import { BROWSER_ICON, setPicture } from '../util/pictures.ts'
import { count, plural } from '../util/plural.ts'
import { hasAllWords, wordsOf } from '../util/searchWords.ts'
import { webviews } from '../webviews/webviews.ts'
import { closeAll, isBeside } from '../windows/houseOverlay.ts'
import { keybindings } from '../windows/keybindings.ts'
import { type Candidate, collect } from './candidates.ts'

const MAX_ROWS = 300
/** As in the style sheet: in pixels, and as a share of the window's height. */
const ROW_HEIGHT = 48
const LIST_HEIGHT = 0.6
const MAX_ADDRESS = 300
const STEPS: Partial<Record<string, number>> = { ArrowDown: 1, ArrowUp: -1, PageDown: 8, PageUp: -8 }

const input = textField({
  id: 'corv-ts-input',
  className: 'field corv-ts-input',
  placeholder: 'Search open tabs by title or address',
  ariaLabel: 'Search open tabs',
  role: 'combobox',
  ariaExpanded: 'true',
  autofocus: true,
})
const list = make('ul', 'corv-ts-list')
const countEl = make('span', 'corv-ts-count')

let rows: Candidate[] = []
let active = -1
/** There while the dialog is open. */
let close: ((chosen?: Candidate) => void) | undefined

function badgesOf(row: Candidate): HTMLElement[] {
  const badge = (className: string, content: string | Node) => make('span', `chip ${className}`, content)
  const pin = () =>
    Object.assign(badge('', icon('carbon:pin')), { title: 'Pinned', role: 'img', ariaLabel: 'Pinned' })
  return [
    row.pinned && pin(),
    row.private && badge('', 'Private'),
    tasks.getLength() > 1 && badge('corv-ts-task', row.taskName),
    row.current && badge('corv-ts-current', 'Current'),
  ].filter(element => element !== false)
}

function drawRow(row: Candidate, index: number): HTMLElement {
  const favicon = Object.assign(make('img', 'corv-ts-favicon'), { alt: '', draggable: false })
  favicon.addEventListener('error', () => setPicture(favicon, BROWSER_ICON))
  setPicture(favicon, row.favicon ?? BROWSER_ICON)
  const lines = make('div', 'corv-ts-lines', make('div', 'corv-ts-row-title', row.title || 'Untitled'))
  const address = row.url.length > MAX_ADDRESS ? `${row.url.slice(0, MAX_ADDRESS)}...` : row.url
  if (address) lines.append(make('div', 'corv-ts-row-url', address))
  const element = make('li', 'corv-ts-row', favicon, lines, make('div', 'corv-ts-badges', ...badgesOf(row)))
  const place = { ariaPosInSet: String(index + 1), ariaSetSize: String(rows.length) }
  Object.assign(element, { id: `corv-ts-opt-${index}`, role: 'option', ...place })
  element.addEventListener('mousemove', () => index !== active && setActive(index))
  element.addEventListener('click', () => close?.(row))
  return element
}

/** Draws the missing rows before this index, and keeps the place of those after it free. */
function drawRowsUpTo(end: number): void {
  const start = list.childElementCount
  list.append(...rows.slice(start, end).map((row, index) => drawRow(row, start + index)))
  list.style.setProperty('--missing-rows', String(rows.length - list.childElementCount))
}

const drawRowsWithin = (height: number) => drawRowsUpTo(Math.ceil(height / ROW_HEIGHT))

function setActive(index: number): HTMLElement | undefined {
  const mark = (isActive: boolean) => {
    const element = list.children[active] as HTMLElement | undefined
    element?.classList.toggle('active', isActive)
    if (element) element.ariaSelected = String(isActive)
    return element
  }
  mark(false)
  active = Math.min(Math.max(index, 0), rows.length - 1)
  if (active >= list.childElementCount) drawRowsUpTo(active + 1)
  const element = mark(true)
  if (element) input.setAttribute('aria-activedescendant', element.id)
  else input.removeAttribute('aria-activedescendant')
  return element
}

function render(): void {
  const words = wordsOf(input.value)
  const all = collect()
  rows = all.filter(row => hasAllWords(`${row.title} ${row.url} ${row.taskName}`, words)).slice(0, MAX_ROWS)
  active = -1
  list.scrollTop = 0
  list.replaceChildren()
  // Each key waits for all that is drawn, and most searches end before anybody scrolls.
  drawRowsWithin(innerHeight * LIST_HEIGHT)
  if (rows.length === 0) {
    const empty = make('li', 'corv-ts-empty', all.length > 0 ? 'No open tabs match.' : 'No open tabs.')
    list.append(Object.assign(empty, { role: 'presentation' }))
  }
  countEl.textContent =
    words.length > 0 ? `${count(rows.length)} of ${count(all.length)}` : plural(all.length, 'tab')
  setActive(0)
}

function onKeyDown(event: KeyboardEvent): void {
  if (event.isComposing) return
  const step = STEPS[event.key]
  const row = rows[active]
  if (step) setActive(active + step)?.scrollIntoView({ block: 'nearest' })
  else if (event.key === 'Escape') close?.()
  else if (event.key !== 'Enter' || event.target !== input) return
  else if (row) close?.(row)
  event.preventDefault()
}

function draw(panel: HTMLElement, answer: (chosen?: Candidate) => void): void {
  close = answer
  const title = make('h2', 'dialog-title corv-ts-title', icon('carbon:search'), 'Search tabs')
  title.id = 'corv-ts-title'
  const closeButton = make('button', 'icon-button corv-ts-close', icon('carbon:close'))
  Object.assign(closeButton, { type: 'button', title: 'Close (Esc)', ariaLabel: 'Close tab search' })
  closeButton.addEventListener('click', () => answer())
  panel.id = 'corv-tab-search'
  panel.setAttribute('aria-labelledby', title.id)
  panel.append(
    make('div', 'corv-ts-head', title, countEl, closeButton),
    input,
    list,
    make('p', 'corv-ts-foot', 'Up/Down to choose, Enter to switch, Esc to close'),
  )
  panel.addEventListener('keydown', onKeyDown)
  panel.addEventListener('mousedown', event => {
    if (event.target === input) return
    // Typing goes on wherever the card is pressed.
    event.preventDefault()
    if (event.target === panel && isBeside(event, panel.getBoundingClientRect())) answer()
  })
  input.value = ''
  render()
}

/** Finds an open tab of any task by words of its title, its address or its task's name. */
export async function toggleTabSearch(): Promise<void> {
  if (close) return close()
  closeAll()
  const chosen = await openDialog<Candidate | undefined>({
    width: 640,
    className: 'corv-ts-card',
    dismissed: undefined,
    draw,
  })
  close = undefined
  rows = []
  list.replaceChildren()
  if (chosen) browserUI.goToTab(chosen.tabId)
  else webviews.focusUnlessTaken()
}

Object.assign(list, { id: 'corv-ts-list', role: 'listbox', ariaLabel: 'Open tabs', tabIndex: -1 })
input.setAttribute('aria-controls', list.id)
input.addEventListener('input', render)
list.addEventListener('scroll', () => drawRowsWithin(list.scrollTop + innerHeight))
countEl.ariaLive = 'polite'
keybindings.defineInDialog('showTabSearch', '#corv-tab-search', () => close?.())
