import { oneLine } from '../../ext/cleanText.ts'
import { isDate, isMonth, isWeekday, withoutCount } from '../../ext/passingTexts.ts'
import {
  FIELDS,
  HEADINGS,
  hasPeers,
  isAction,
  isAlike,
  isBox,
  isListed,
  LISTED,
  NOT_WRITTEN,
  treeLevelOf,
} from './controls.ts'
import { LINE_LENGTH, linesOf } from './describe.ts'
import { isLasting, isName, withoutNews } from './kindsOfText.ts'
import { isPasswordField, isSecret } from './secretFields.ts'

/** What is in them is no part of what a row says. */
const VALUES = 'select, datalist, textarea, [contenteditable], script, style'
const CONTROLS = `button, [role="button"], [role="tab"], [role^="menu"], [role="option"], ${VALUES}`
const TEXT_FIELDS = ['text', 'search', 'email', 'url', 'tel'].map(type => `[type="${type}"]`).join()
const WRITTEN = `input:is(:not([type]), ${TEXT_FIELDS}), textarea`
const NAMING = `button, [role="button"], select, ${WRITTEN}`
/** What has opened what stands below, or where it was chosen. */
const CHOICES = [
  'summary, [aria-expanded="true"], [aria-haspopup], select',
  '[role="tab"][aria-selected="true"], [role="radio"][aria-checked="true"]',
  '[role="option"][aria-selected="true"], [aria-current="page"], [aria-current="step"]',
].join()
/** A list that only orders the others, or says how many a page has. */
const ORDERS = /sort|order.?by|per.?page|page.?size/i
const UNCHOSEN = 'option:not(:checked)'
/** What stands around the content of each page. */
export const FRAME = 'nav, :is(header, footer):not(:is(main, article, section) *)'
/** What the titles of a part are for: a row of a list, a thing that a page is about, or a day, which needs its month. */
export type Kind = 'row' | 'thing' | 'day'
/** A message below its buttons can have a title that is no heading. */
const SUBJECTS = '[class*="subject" i], [class*="title" i]'
/** The rank of what was chosen. A heading without a level is of the second. */
const LOWEST = 7
/** What is no title. */
const LEFT_OUT: Record<Kind, string> = {
  row: `${CONTROLS}, ${UNCHOSEN}, label`,
  thing: `${CONTROLS}, ${UNCHOSEN}, label, p`,
  day: `${UNCHOSEN}, textarea, [contenteditable], script, style`,
}
/** What covers a page is no part of it, and the page none of what covers it. */
export const LAYER = 'dialog, [role="dialog"], [role="alertdialog"]'
/** "Showing 1–20 of 312" and "You have 3 new tasks" */
const COUNT = /(?<!\d)\d{1,3} \p{Ll}/u
/** "Step 2 of 3" tells the pages of a form from each other, and so does "2 of 3". */
const STEP =
  /^(?:(?:step|question|schritt|frage|étape|paso|pregunta|passo|domanda|etapa|stap|vraag) \d+|\d(?= (?:of|von|sur|de|di|van) \d$))/i
/** "Mia" and "Test shop". What says more can be a notice, which is gone tomorrow. */
const OWNER = /^[^\s,:;!?]+(?: [^\s,:;!?]+)?$/
/** A part that says more is no title. */
const MAX_TEXTS = 10

/** A part does not stand before what is in it. */
export const isBefore = (one: Node, other: Node) =>
  one.compareDocumentPosition(other) === Node.DOCUMENT_POSITION_FOLLOWING

/** The cells that begin in a row above and reach into this one: a customer beside each of their invoices. */
export function cellsFromAbove(row: Element): Element[] {
  if (!(row instanceof HTMLTableRowElement)) return []
  const rows = row.closest('table')?.rows
  // Above the first full row can be a title, and a head that names no column for the buttons.
  const counts = [0, 1, 2].map(index => rows?.[index]?.cells.length ?? 0)
  // It has fewer cells then. To look for them from each row of a long table would take seconds.
  if (row.cells.length >= Math.max(...counts)) return []
  const tall = row.parentElement!.querySelectorAll<HTMLTableCellElement>(':scope > tr > [rowspan]')
  return [...tall].filter(cell => {
    const { rowIndex } = cell.parentElement as HTMLTableRowElement
    return rowIndex < row.rowIndex && row.rowIndex < rowIndex + cell.rowSpan
  })
}

/** A grid whose first columns stay in sight has each of its rows in two parts. */
function partsBeside(row: Element): Element[] {
  const mark = ['aria-rowindex', 'row-index'].find(name => row.hasAttribute(name))
  if (mark) {
    const same =
      row.closest('[role$="grid"]')?.querySelectorAll(`[${mark}="${row.getAttribute(mark)}"]`) ?? []
    return [...same].filter(each => each !== row)
  }
  const table = row instanceof HTMLTableRowElement && row.closest('table')
  if (!table) return []
  const isBeside = (each: HTMLTableElement) =>
    each !== table &&
    each.rows.length === table.rows.length &&
    each.getBoundingClientRect().top === table.getBoundingClientRect().top
  return [...document.querySelectorAll('table')]
    .filter(isBeside)
    .flatMap(each => each.rows[row.rowIndex] ?? [])
}

/** The head of a cell's column. */
const columnOf = (cell: HTMLTableCellElement): string[] =>
  linesOf(cell.closest('table')?.rows[0]?.cells[cell.cellIndex] ?? cell)

/** A thing without words is told by its name for screen readers, by its link, or by what it shows. */
function marksOf(row: Element, isControl: (each: Element) => boolean): string[] {
  const parts = [row, ...row.querySelectorAll(`*${NOT_WRITTEN}`)].filter(each => !isControl(each))
  const marks = parts.flatMap(each => [
    ...['aria-label', 'href', 'src', 'data-id'].map(name => each.getAttribute(name)),
    /url\((.+?)\)/.exec(each.getAttribute('style') ?? '')?.[1],
  ])
  return marks.flatMap(mark => oneLine(mark ?? '').slice(-LINE_LENGTH) || [])
}

const partsOf = (row: Element): Element[] => [...cellsFromAbove(row), ...partsBeside(row), row]

/** The cells of a row, or the row itself where it has none. */
export const cellsOf = (row: Element): Element[] =>
  partsOf(row).flatMap(part => {
    const cells = part.querySelectorAll(':scope > :is(td, th, [role$="cell"])')
    return cells.length > 0 ? [...cells] : [part]
  })

/** What a row says and shows outside of its controls, and of parts that are left out. */
export function wordsOf(
  row: Element,
  controls: ReadonlySet<Element>,
  leftOut: readonly Element[] = [],
): string[] {
  const isControl = (each: Element) => controls.has(each) || leftOut.includes(each) || each.matches(CONTROLS)
  // "Hooli · 5 min ago" are two.
  const lines = partsOf(row).flatMap(part => linesOf(part, isControl).flatMap(line => line.split(/ [·•|] /)))
  const images = [...row.querySelectorAll<HTMLImageElement>(`img${NOT_WRITTEN}`)].filter(
    each => !leftOut.some(part => part.contains(each)),
  )
  const pictures = images.map(
    each => each.alt || each.dataset.src || each.srcset || (each.getAttribute('src') ?? ''),
  )
  const shown = pictures.map(each => oneLine(each).slice(-LINE_LENGTH)).filter(Boolean)
  // In a table of plans, each column is one.
  const isColumn = row instanceof HTMLTableCellElement && linesOf(row.parentElement!, isControl).length === 0
  const said = [...lines, ...shown, ...(isColumn ? columnOf(row) : [])]
  return [...new Set(said.length > 0 ? said : marksOf(row, isControl))]
}

/** What each field held once a replay had typed there, at any time. */
export const replayedTexts = new WeakMap<Element, string>()

/** What the user has typed may be meant to be kept nowhere: only what the site has written into a field is said. */
function heldBy(control: Element, known?: string): string {
  if (control instanceof HTMLSelectElement) return control.selectedOptions[0]?.text ?? ''
  if (!(control instanceof HTMLInputElement || control instanceof HTMLTextAreaElement))
    return linesOf(control)[0] ?? ''
  // It counts as edited only once it is left, and never by a script.
  const isEdited =
    control === document.activeElement ||
    control.matches(':user-valid, :user-invalid') ||
    replayedTexts.get(control) === control.value
  const isTyped = isEdited && control.value !== known
  // A saved login may be filled in by now, and is not yet at the replay.
  const isOfLogin = [...(control.form?.elements ?? [])].some(isPasswordField)
  return isTyped || isOfLogin || isSecret(control) ? '' : control.value
}

/**
 * The name of a row can stand on a button, in a field or in a list: it is the first that its other controls say. A `known` one
 * counts also where it has just been chosen.
 */
export function namesOnControls(row: Element, controls: ReadonlySet<Element>, known?: string): string[] {
  // Fields without a label are all alike, also the one with the name.
  const others = [...row.querySelectorAll(NAMING)].filter(
    each => each.matches(WRITTEN) || !controls.has(each),
  )
  return others.map(each => withoutCount(heldBy(each, known)).slice(0, LINE_LENGTH)).filter(isLasting)
}

/** What a field has taken from its list, or shows as a chip, is filled in there. A closed list can keep its mark. */
function isOfField(choice: Element): boolean {
  const list = CSS.escape(choice.closest('[role="listbox"]')?.id ?? '')
  const opener = `[role="combobox"]:is([aria-controls~="${list}"], [aria-owns~="${list}"])`
  const isListed = choice.matches('[role="option"]') && document.querySelector(opener) !== null
  return isListed || Boolean(choice.closest('[role="combobox"]')?.querySelector(FIELDS))
}

function isChoice(each: Element): boolean {
  if (!each.matches(CHOICES) || isOfField(each)) return false
  if (!(each instanceof HTMLSelectElement)) return true
  // A field of the page's own stands in for one that takes no keys.
  if (each.tabIndex < 0) return false
  const names = [each.name, each.id, each.className, each.ariaLabel, each.labels[0]?.textContent]
  return !ORDERS.test(names.join(' '))
}

/** The month or the year above the days of a calendar can stand in a field. */
const datesInFields = (part: Element) =>
  [part, ...part.querySelectorAll('input')]
    .filter(each => each.matches(`${WRITTEN}, [type="number"]`))
    .map(each => heldBy(each))
    .filter(value => isMonth(value) || /^\d{4}$/.test(value))

/** A notice about cookies is gone tomorrow. */
export const isLayer = (part: Element) => part.matches(LAYER) || getComputedStyle(part).position === 'fixed'

/** What a part says above others: also what is opened or chosen there. */
function saidAbove(part: Node, kind: Kind = 'row'): string[] {
  if (part instanceof Text) return [oneLine(part.data)].filter(Boolean)
  const isPart = part instanceof Element && !part.matches(`${FRAME}, aside`) && !isLayer(part)
  if (!isPart || (kind !== 'day' && part.querySelector(LISTED))) return []
  const isLeftOut = (each: Element) => each.matches(LEFT_OUT[kind]) && !isChoice(each)
  const lines = isLeftOut(part) ? [] : linesOf(part, isLeftOut)
  return kind === 'day' ? [...lines, ...datesInFields(part)] : lines
}

/**
 * Whether two parts stand for things of one kind. A bar of buttons is about what stands above it, and a column about
 * what has a heading beside it, though they may be drawn alike.
 */
function isPeer(one: Node, other: Element): boolean {
  if (!(one instanceof Element && isAlike(one, other))) return false
  const marksOf = (each: Element) =>
    [saidAbove(each).length > 0, each.querySelector(HEADINGS) !== null].join()
  return marksOf(one) === marksOf(other)
}

/** The buttons that open below a row of a table are about that row. */
export const isOpenedBelow = (part: Element): boolean =>
  part instanceof HTMLTableRowElement &&
  part.cells.length === 1 &&
  saidAbove(part).length === 0 &&
  partsBeside(part).length === 0

/** The parts above one and its like, back to others that are like it. */
function headOf(part: Element): Node[] {
  const level = treeLevelOf(part)
  if (level > 0 || isOpenedBelow(part)) {
    let above = part.previousElementSibling
    while (above && level > 0 && treeLevelOf(above) >= level) above = above.previousElementSibling
    return above ? [above] : []
  }
  const head: Node[] = []
  for (let at = part.previousSibling; at; at = at.previousSibling) {
    if (!isPeer(at, part)) head.unshift(at)
    else if (head.some(each => saidAbove(each).length > 0)) break
  }
  return head
}

/** What stands beside a field can be what the user has typed, such as whom a mail is for. */
const isBesideField = (part: Node) =>
  part instanceof Element && (part.querySelector(FIELDS) ?? part.nextElementSibling?.matches(FIELDS))

const rankOf = (title: Element) =>
  title.matches(`:is(${CHOICES}):not(${HEADINGS})`)
    ? LOWEST
    : Number(title.ariaLevel ?? title.localName.slice(1)) || 2

/** Whether a title within a part is that of one thing in a list. */
function isInList(title: Element, part: Element): boolean {
  const { previousElementSibling: before, nextElementSibling: next } = part
  if (title === part) return false
  if ([before, next].some(each => each && isPeer(each, part))) return true
  let at = title.parentElement
  while (at && at !== part && !isListed(at) && !hasPeers(at)) at = at.parentElement
  return at !== part
}

/** The titles beside a part that it stands under, as in a table of contents, the nearest first. */
function titlesBeside(part: Element, side: 'previousElementSibling' | 'nextElementSibling', below: number) {
  // What stands above needs no mark to be a title.
  const marks = side === 'nextElementSibling' ? `${HEADINGS}, ${SUBJECTS}` : HEADINGS
  const titles: Element[] = []
  let rank = below
  for (let at = part[side]; at; at = at[side]) {
    const within = [
      at.querySelector(HEADINGS) ?? at.querySelector(marks),
      [...at.querySelectorAll(CHOICES)].find(isChoice),
    ]
    for (const title of at.matches(marks) || isChoice(at) ? [at] : within.flatMap(each => each ?? [])) {
      // A long list has thousands of others.
      if (!title.matches(CHOICES) && rankOf(title) >= rank) continue
      if (isPeer(at, part) || isLayer(at) || isInList(title, at)) continue
      rank = Math.min(rank, rankOf(title))
      titles.push(title)
    }
  }
  return titles
}

/** A link leads to another page, and a notice is gone tomorrow. */
const NO_OWNER = ['a', '[role="status"]', '[role="alert"]', '[class*="alert"]', '[class*="flash"]'].join()

/** Whose page it is can stand above the page's title. */
function ownerAbove(title: Element): string[] {
  for (let at = title; !at.matches(`body, main, ${LAYER}`) && at.parentElement; at = at.parentElement) {
    const texts = headOf(at).filter(
      each => !(each instanceof Element && each.matches(`${NO_OWNER}, :has(${NO_OWNER})`)),
    )
    const lines = texts.map(each => saidAbove(each)).findLast(({ length }) => length > 0)
    if (lines?.some(line => !OWNER.test(line))) return []
    if (lines) return lines.map(withoutNews).filter(line => isName(line) && !isWeekday(line))
  }
  return []
}

/** A table can have its title in a cell above its columns, or in the place where others like it name the first column. */
function titlesInHead(table: HTMLTableElement): string[] {
  const headsOf = ({ tHead }: HTMLTableElement) =>
    [...(tHead?.rows ?? [])].map(({ cells }) => [...cells].map(cell => linesOf(cell).join(' ')))
  const others = [...document.querySelectorAll('table')].filter(each => each !== table).flatMap(headsOf)
  const isTitle = ([first, ...more]: string[]) =>
    more.length === 0 ||
    others.some(([name, ...rest]) => name !== first && rest.join('\n') === more.join('\n'))
  return headsOf(table).flatMap(cells => (isTitle(cells) ? cells.slice(0, 1) : []))
}

const wordingOf = (title: Element, toldBy: (line: string) => string) =>
  linesOf(title, each => each.matches(UNCHOSEN))
    .map(toldBy)
    .join(' ')
    .trim()

/**
 * What stands above a part of the page and says what it belongs to, the nearest first. The page's title tells a `thing`
 * from others, but above a `row` of a list it can as well greet the user. For a `day` each word counts: one is its month.
 * `toldBy` gives what of a title's line counts.
 */
export function titlesAbove(part: Element, kind: Kind, toldBy = withoutNews): string[] {
  const titles: string[] = []
  let rank = LOWEST + 1
  let at = part
  if (isBox(part)) {
    // Its name stands behind it.
    let name = part.nextSibling
    while (name && saidAbove(name).length === 0) name = name.nextSibling
    if (name) titles.push(...saidAbove(name))
    at = part.parentElement ?? part
  }
  for (; !at.matches(`body, ${LAYER}`) && at.parentElement; at = at.parentElement) {
    const isNearest = titles.length === 0
    const isAbovePage = rank === 1
    let marked = titlesBeside(at, 'previousElementSibling', rank)
    // A message can stand below its buttons.
    if (isAction(part) && kind === 'thing' && marked.length === 0)
      marked = titlesBeside(at, 'nextElementSibling', rank)
    rank = Math.min(rank, ...marked.map(rankOf))
    titles.push(
      ...marked.filter(title => kind !== 'row' || rankOf(title) > 1).map(title => wordingOf(title, toldBy)),
    )
    if (kind !== 'day') titles.push(...marked.filter(title => rankOf(title) === 1).flatMap(ownerAbove))
    // Some lists are lines of text, each with its button.
    const isInLine = kind === 'row' && at === part && isAction(part)
    // Many a title is not marked as one. But a paragraph above a heading ends the part before.
    const hasHeading = at.matches(HEADINGS) || at.querySelector(HEADINGS) !== null
    const texts = headOf(at)
      .filter(each => !(hasHeading && each instanceof HTMLParagraphElement))
      .filter(each => kind !== 'thing' || !isBesideField(each))
      .map(each => saidAbove(each, isNearest && kind === 'thing' ? 'row' : kind))
      .filter(({ length }) => length > 0 && length <= MAX_TEXTS)
    if (kind === 'day') {
      // Above the month with its year, and above the page's title, stands what is no part of the calendar.
      const isTold = titles.some(isMonth) && /\d{4}|[’']\d\d/.test(titles.join())
      if (!isTold && !isAbovePage) titles.push(...texts.flat())
    } else if (isInLine || (rank > 2 && (isNearest || kind === 'thing'))) {
      const lines = (texts.at(isInLine ? -1 : 0) ?? []).filter(line => !COUNT.test(line)).map(toldBy)
      titles.push(...(lines.some(isName) ? lines.filter(isName) : lines))
    }
    if (at instanceof HTMLTableSectionElement) titles.push(...titlesInHead(at.closest('table')!).map(toldBy))
    if (at.matches('section, [role="region"], [role="group"]'))
      titles.push(withoutNews((at.ariaLabel ?? '').replace(/,\s*\d.*/, '')))
    if (kind === 'thing')
      titles.push(...headOf(at).flatMap(each => saidAbove(each).flatMap(line => STEP.exec(line) ?? [])))
  }
  return [...new Set(titles.map(withoutCount))].filter(Boolean)
}

/** Where in its row an element stands, as long as nothing there comes or goes, with its column and a name in its cell. */
export function spotIn(row: Element, element: Element): string {
  const places: string[] = []
  for (let at = element; at !== row && at.parentElement; at = at.parentElement) {
    const { children } = at.parentElement
    places.unshift(`${[...children].indexOf(at) + 1}/${children.length}`)
  }
  const cell = element.closest('td, th')
  if (!(cell instanceof HTMLTableCellElement) || cell.parentElement !== row) return places.join(' ')
  const [heading = ''] = columnOf(cell)
  const column = isDate(heading) ? heading.replace(/\d.*/, '') : heading
  const name = wordsOf(cell, new Set([element])).find(isLasting) ?? ''
  return [places.join(' '), column, name].join('\n').trimEnd()
}
