import { oneLine } from '../../ext/cleanText.ts'
import { isDate } from '../../ext/passingTexts.ts'
import type { PickedPart } from '../../messages/watchers.ts'
import { HEADINGS, isListed, LISTED, TITLES } from '../pageElements/controls.ts'
import { ancestor, corvCssPath, LINE_LENGTH, linesOf, ofSameTag, ownText } from '../pageElements/describe.ts'
import { isPrice, isState } from '../pageElements/kindsOfText.ts'
import { cellsFromAbove, isBefore, wordsOf } from '../pageElements/surroundings.ts'
import { drawnText } from './priceText.ts'
import { headingIn, isLastingName, textsIn } from './rowTexts.ts'

const MAX_SELECTOR = 500
const MAX_LINKS = 3
const MAX_WORDING = 300
/** A text takes no more boxes with it. Where more are gone, the site has been made anew. */
const MAX_BOXES = 4
const PAGE_MARK = 'h1 '
/** The same for a text. It is found all the same, but once it is lost, what stood around it tells only there. */
const TEXT_PAGE_MARK = 'on h1 '
const OR = '\t'

const tagOf = (element: Element) => CSS.escape(element.localName)

/** The first class says what an element is, and the others what it is like for now. One with a number names a post. */
function kindOf(element: Element, alike: readonly Element[]): string {
  const [kind = ''] = element.classList
  const isOwn =
    /^[a-z][a-z_-]*$/i.test(kind) && alike.every(each => each === element || !each.classList.contains(kind))
  return isOwn ? `.${kind}` : ''
}

function levelOf(element: Element): string {
  const alike = ofSameTag(element)
  const place = alike.indexOf(element) + 1
  // The root stands in no element.
  return tagOf(element) + kindOf(element, alike) + (place > 0 ? `:nth-of-type(${place})` : '')
}

function pathWithin(box: Element, part: Element): string {
  const levels: string[] = []
  for (let at = part; at !== box && at.parentElement; at = at.parentElement) levels.unshift(levelOf(at))
  return levels.join(' > ')
}

const byPlace = (path: string) => path.replace(/\.[\w-]+/g, '')

const CONTROL = ':is(a, button)'
const ONLY_CONTROL = `${CONTROL}:not(${CONTROL} ~ *, :has(~ ${CONTROL}))`

/**
 * Badges and banners come in above a part, some sites name their classes anew with each version, and the button that
 * said "Sold out" can be a link.
 */
function waysTo(path: string): Set<string> {
  const byKind = path.replace(/(\.[\w-]+):nth-of-type\(\d+\)/g, '$1')
  const ways = [path, byKind, byPlace(path)]
  const toControl = ways.map(way => way.replace(/(?<= > )(?:a|button)(?![\w-])[^ ]*$/, ONLY_CONTROL))
  return new Set([...ways, ...toControl])
}

/** "$129.99" and "−7°", which many a site draws in pieces. */
const isOnePrice = (text: string) => /^[-−–]\d|\p{Sc}/u.test(text) && /^[^\s\p{L}]+$/u.test(text)

/**
 * The element that says a whole price, and the box that its text fills: what lies in that can be another element as soon
 * as the text is another.
 */
function boxOf(element: Element): { core: Element; box: Element } {
  let text = drawnText(element)
  let core = element
  let box = element
  for (let at = element.parentElement; text && at && at !== document.body; at = at.parentElement) {
    const whole = drawnText(at)
    if (box.matches(`${LISTED}, td`) || (whole !== text && !isOnePrice(whole))) break
    box = at
    if (whole !== text) core = at
    text = whole
  }
  return { core, box }
}

/** The path to a box, and the one from there to its core: within a path all levels stand right below each other. */
const pathsOf = (selector: string) => selector.split(/(?<!>) (?!>)/) as [string, string?]

const partsAt = (box: Element, path: string) =>
  [...waysTo(path)].flatMap(way => box.querySelector(`:scope > ${way}`) ?? [])

/** Beside the price that was picked, another amount can come into its box. */
export function coreOf(box: Element, selector: string): Element {
  const [, path] = pathsOf(selector)
  const cores = path ? partsAt(box, path) : []
  return cores.find(core => isPrice(drawnText(core))) ?? box
}

/** Beside the text that was picked, a badge or whole answers can come into its box. */
export function pickedIn(box: Element, selector: string): Element {
  const [, path] = pathsOf(selector)
  const core = path ? box.querySelector(`:scope > ${path}`) : null
  const isSame = core && ownText(core) && (core.classList.length > 0 || ofSameTag(core).length === 1)
  return isSame ? core : box
}

/** Or a number alone, as that of votes, what fuel costs, or how much of the time a server was up. */
const hasPrice = (part: Element) =>
  isPrice(ownText(part)) || /^\d+(?:[.,]\d{2,4}|[.,]?\d* ?%)?$/.test(ownText(part))

/** Where a link leads away to, without what follows a "?" or holds a "=": that can be another at each visit. */
const pathOf = (link: Element | null) =>
  link instanceof HTMLAnchorElement && !['/', location.pathname].includes(link.pathname)
    ? link.pathname.replace(/\/[^/]*=[^/]*/g, '').slice(-LINE_LENGTH)
    : ''

const linksIn = (row: Element) => [row, ...row.querySelectorAll('a')].filter(pathOf)

/** All that a row says and shows, but for what is another tomorrow. */
const wordingOf = (row: Element) =>
  wordsOf(row, new Set())
    .filter(text => ![isPrice, isDate, isState].some(isOther => isOther(text)))
    .join(' ')
    .slice(0, MAX_WORDING)

/** What a list explains stands after its term, and not in a row with it. */
const termOf = (element: Element) =>
  element.matches('dt + dd') ? oneLine(element.previousElementSibling!.textContent).slice(0, LINE_LENGTH) : ''

/** A hotel's room stands once beside all its rates. */
const linesBeside = (row: Element) => cellsFromAbove(row).flatMap(cell => linesOf(cell))

/** Its links tell a row by where they lead. Some sites make the addresses anew for each visit: then its whole wording does. */
function says(row: Element, line: string, isByWording = false): boolean {
  const [paths = '', wording] = line.split(OR)
  if (wording === undefined) return [termOf(row), ...linesOf(row), ...linesBeside(row)].includes(line)
  const its = linksIn(row).map(pathOf)
  const isLinked = paths.split(' ').every(path => its.includes(path))
  return isLinked || (isByWording && wording !== '' && wordingOf(row) === wording)
}

/** Who picks it waits for the end of that very build, also where the state stands before the name. */
const UNDER_WAY = /^(?:running|pending|queued|waiting|building|processing|in progress)$/i

/** What can tell a part's row from others, that first which stays the longest. */
function namesOf(row: Element, part: Element, isOneOfMany: boolean): string[] {
  const isPriced = hasPrice(part)
  // A price is that of the thing beside it. Another text is news about what stands before it, or else the row's own name.
  const texts = textsIn(row, part, each => !isPriced && isBefore(part, each))
  const names = termOf(row) ? [termOf(row)] : headingIn(row, part)
  const own = pathOf(part.closest('a') ?? part.querySelector('a'))
  const links = linksIn(row).filter(link =>
    isPriced ? isBefore(link, part) || link.contains(part) : isBefore(link, part) && pathOf(link) !== own,
  )
  const paths = links.slice(-MAX_LINKS).map(pathOf).join(' ')
  // Above a thing's name can stand its maker's, or a badge that is another's tomorrow.
  if (paths && names.length === 0) names.push(paths + OR + wordingOf(row))
  const wholeRow = UNDER_WAY.test(ownText(part)) ? textsIn(row, part, () => false) : texts
  names.push(...[...wholeRow, ...linesBeside(row)].filter(isLastingName))
  // "500 g" tells one pack from another, but "3 left" says nothing about the one thing of a page.
  const hasKinds = isPriced && (names.length > 0 || isListed(row))
  if (hasKinds) names.push(...texts.filter(text => !isPrice(text) && !isDate(text)))
  // Appointments can differ in nothing but their dates, and sizes in a number.
  if (isOneOfMany) names.push(...texts.filter(text => !isPrice(text) && !isState(text)))
  if (paths) names.push(paths + OR)
  // A button says it, too, that a thing is sold out.
  return names.filter(name => name !== ownText(part))
}

/** As few of the lines as no other row has all of; none when even all of them don't tell it. */
function tellingLines(lines: string[], others: readonly Element[]): string[] {
  if (others.length === 0) return lines.slice(0, 1)
  let alike = others
  const telling = lines.filter(line => {
    const left = alike.filter(other => says(other, line))
    const tells = left.length < alike.length
    alike = left
    return tells
  })
  return alike.length > 0 ? [] : telling
}

/** The id of a headline, and one with a number, name what stands there for now: "v2-14-0". */
const isNamedForNow = (element: Element) =>
  element.matches(`:is(${HEADINGS})[id]`) || /\d/.test(element.getAttribute('id') ?? '')

function pathToPlace(part: Element): string {
  let top: Element | undefined
  for (let at = part; at.parentElement; at = at.parentElement) if (isNamedForNow(at)) top = at.parentElement
  return top ? `${corvCssPath(top, levelOf)} > ${pathWithin(top, part)}` : corvCssPath(part, levelOf)
}

/** Also of a link whose heading is for screen readers alone. */
function isHeadline(part: Element): boolean {
  const text = ownText(part)
  const isSaid = () => [...document.querySelectorAll(HEADINGS)].some(each => ownText(each) === text)
  return Boolean(part.closest(TITLES) || part.querySelector(TITLES)) || (!isState(text) && isSaid())
}

const pageTitles = () => [...document.querySelectorAll('h1')]

/** The mark of what the page is about, and no greeting: a price under another title is that of another thing. */
function markOfPage(part: Element, mark = PAGE_MARK): string {
  const title = pageTitles().findLast(each => isBefore(each, part))
  const name = title && linesOf(title).find(isLastingName)
  // The latest release has another number in its title.
  const isOfPage = name && (mark === PAGE_MARK ? document.title.includes(name) : !/\d/.test(name))
  return isOfPage ? mark + name : ''
}

/** Where a part stands. In a list, its row is known by its words, as others can come in above it. */
function placeOf(part: Element): Pick<PickedPart, 'selector' | 'row'> {
  const isPriced = hasPrice(part)
  let place = isPriced
    ? { selector: corvCssPath(part, levelOf), row: markOfPage(part) }
    : { selector: pathToPlace(part), row: markOfPage(part, TEXT_PAGE_MARK) }
  // A headline is watched for the next one in its place.
  if (!isPriced && isHeadline(part)) return place
  let path = ''
  let known: string[] = []
  const marks: string[] = []
  for (let row = part, up = 0; row.parentElement && row !== document.body; row = row.parentElement, up++) {
    const others = ofSameTag(row).filter(each => each !== row)
    const likes = path ? others.flatMap(other => partsAt(other, path)) : []
    const isOneOfMany = likes.some(like => hasPrice(like) === isPriced)
    const isRow = isOneOfMany || termOf(row) || (path && isListed(row) && !row.querySelector(LISTED))
    const lines = isRow
      ? tellingLines([...(isOneOfMany ? known : []), ...namesOf(row, part, isOneOfMany)], others)
      : []
    path = [lines.length > 0 ? tagOf(row) : levelOf(row), path].filter(Boolean).join(' > ')
    if (lines.length === 0) continue
    known = lines
    marks.push(...lines.map(line => `${up} ${line}`))
    const list = corvCssPath(row.parentElement, levelOf)
    place = { selector: `${list} > ${path}`, row: marks.join('\n') }
  }
  return place
}

/** The part of the page that the user means by an element. */
export function describePart(element: Element): PickedPart {
  const { core, box: part } = boxOf(element)
  const { selector: place, row } = placeOf(part)
  const selector = `${place} ${pathWithin(part, core)}`.trimEnd()
  return {
    selector: selector.length > MAX_SELECTOR ? byPlace(selector) : selector,
    row,
    width: innerWidth,
    text: (drawnText(part) || ownText(part)).trim().slice(0, 200),
  }
}

/** Where several could be the part, none is. */
function partAt(selector: string, row: string): Element | null {
  if (!row) return document.querySelector(selector)
  const marks = row.split('\n').map(mark => {
    const [up = ''] = mark.split(' ', 1)
    return { up: Number(up), line: mark.slice(up.length + 1) }
  })
  const path = selector.split(' > ')
  const inList = path.splice(-1 - Math.max(...marks.map(({ up }) => up)))
  const list = document.querySelector(path.join(' > '))
  const parts = [...(list?.querySelectorAll(`:scope > ${inList.join(' > ')}`) ?? [])]
  const told = (isByWording: boolean) =>
    parts.filter(part => marks.every(({ up, line }) => says(ancestor(part, up)!, line, isByWording)))
  const linked = told(false)
  const [found, another] = linked.length > 0 ? linked : told(true)
  return found && !another ? found : null
}

const isTitled = (name: string) => pageTitles().some(each => oneLine(each.textContent).includes(name))

export function findPart(selector: string, row: string): Element | null {
  if (row.startsWith(TEXT_PAGE_MARK)) return findPart(selector, '')
  if (row.startsWith(PAGE_MARK)) return isTitled(row.slice(PAGE_MARK.length)) ? findPart(selector, '') : null
  for (const way of waysTo(pathsOf(selector)[0])) {
    const part = partAt(way, row)
    if (part) return part
  }
  return null
}

/** What has taken the place of a text beside its label can be another element. */
export const findValue = (selector: string, row: string): Element | null =>
  /^\d/.test(row)
    ? findPart(pathsOf(selector)[0].replace(/(?<= > )[^ ]+$/, ':nth-child(2):last-child'), row)
    : null

/** Some parts are made once one scrolls there. */
export function scrollTo(selector: string): void {
  const levels = pathsOf(selector)[0].split(' > ')
  while (levels.length > 1 && !document.querySelector(levels.join(' > '))) levels.pop()
  document.querySelector(levels.join(' > '))?.scrollIntoView({ block: 'end' })
}

/** The nearest box that is still there. Further up, one that only its place tells can be that of another page. */
function boxAround(levels: string[]): Element | null {
  let box = document.querySelector(levels.join(' > ') || 'body')
  const top = Math.max(0, levels.length - MAX_BOXES)
  while (!box && levels.pop() && levels.length > top)
    if (/[#.]/.test(levels.at(-1)!)) box = document.querySelector(levels.join(' > '))
  return box
}

/** What a part stood in: its row, if that was one of a list, or else the box around it. */
export function findAround(selector: string, row: string): Element | null {
  const path = pathsOf(selector)[0].split(' > ')
  if (row.startsWith(TEXT_PAGE_MARK) && !isTitled(row.slice(TEXT_PAGE_MARK.length))) return null
  if (!/^\d/.test(row)) return boxAround(path.slice(0, -1))
  const marks = row.split('\n')
  const levels = Math.min(...marks.map(mark => Number.parseInt(mark, 10)))
  const rowPath = path.slice(0, path.length - levels).join(' > ')
  return findPart(rowPath, marks.map(mark => mark.replace(/^\d+/, up => `${Number(up) - levels}`)).join('\n'))
}
