import { oneLine, withoutNumbers } from '../../ext/cleanText.ts'
import { isDate, isMonth } from '../../ext/passingTexts.ts'
import { ANYTHING, NEW_NUMBER, type StepTarget } from '../../messages/skills.ts'
import {
  hasPeers,
  isAction,
  isAlike,
  isField,
  isLink,
  isListed,
  LISTED,
  likesOf,
  NOT_WRITTEN,
  TITLES,
  withoutCopies,
} from '../pageElements/controls.ts'
import {
  ancestor,
  beginsWith,
  isVisible,
  linesOf,
  linkAddress,
  ofSameTag,
  ownText,
} from '../pageElements/describe.ts'
import { isLasting, isMeasured, isName, isState, withoutNews } from '../pageElements/kindsOfText.ts'
import {
  cellsOf,
  FRAME,
  isBefore,
  isOpenedBelow,
  type Kind,
  namesOnControls,
  spotIn,
  titlesAbove,
  wordsOf,
} from '../pageElements/surroundings.ts'

/**
 * A control is worked only in the one row that says the same as when it was recorded, but for prices, dates and counts
 * behind its name. Where only those tell the row from another, they must be the same, too. Where no row says it, or
 * more than one, the agent takes over.
 */
type RowMarks = Pick<
  StepTarget,
  'row' | 'up' | 'own' | 'places' | 'headings' | 'shared' | 'twin' | 'group' | 'alone' | 'spot' | 'thing'
>

/** A recorded field has up to 300 characters. */
const MAX_LENGTH = 300
/** The spot of a row that only a number or a date tells from the others: the user may have meant the newest. */
const FIRST = 'first'
/** The spot of a link that says such a number or a date itself. */
export const NEWEST = 'newest'
/** The spot of a control that is itself the name of its row, as each of its like is. */
const NAME = 'name'
/** To tell the rows of a longer list without elements around them would take seconds. */
const MAX_ROWS = 300
/** A part of the page that says more is not about one thing. */
const MAX_TEXTS = 10

/** What stands in a row but is a thing of its own: the cards of a column come and go. */
const THINGS = `:is(${LISTED}, .card):has(a, button, [tabindex])`

/** An order can have two or three rows in a body of its own. A single cell there would be a title. */
const TALL_BODY = 'tbody:not(:only-of-type):has(> tr + tr):not(:has(> tr:nth-child(4), > tr > :only-child))'

/** The rows of like controls, each as many levels up. */
const rowsOf = (controls: Iterable<Element>, up: number): Set<Element> =>
  new Set([...controls].flatMap(each => ancestor(each, up) ?? []))

const KINDS: Kind[] = ['row', 'thing', 'day']

/** What is written above a row, or above a control that has none. */
export const groupOf = (part: Element, kind: Kind): string =>
  titlesAbove(part, kind).join('\n').slice(0, MAX_LENGTH)

/** The titles above a row that name a day or a month, which no group tells: that can be what is asked at each run. */
const datesAbove = (row: Element): string[] =>
  titlesAbove(row, 'row', line => line).filter(line => isDate(line) || isMonth(line))

/** A day of a calendar, or a time to book, says nothing else. */
export const isDay = (element: Element): boolean => /^\d\d?(?:[:.]\d\d(?: ?[ap]m)?)?$/i.test(ownText(element))

/**
 * What a row says beside its controls: its name with all that lasts, all but its prices and counts, and all of it.
 * "10:30" is a part of the name in "10:30 Elm", but "Free 10:30" has none.
 */
function saidBy(
  row: Element,
  controls: ReadonlySet<Element>,
  [onControl = ''] = namesOnControls(row, controls),
): string[] {
  const own = wordsOf(row, controls, [...row.querySelectorAll(THINGS)])
  const words = [...new Set([onControl, ...(own.length > 0 ? own : wordsOf(row, controls))])].filter(Boolean)
  const heading = row.querySelector(TITLES)
  const [title] = heading ? linesOf(heading) : []
  // Above a title can stand a badge, and before a name the row's place in the list.
  const begin = Math.max(0, words.indexOf(title ?? ''))
  const named = words.findIndex((line, at) => at >= begin && (isName(line) || line === title)) + 1
  const behind = words.slice(named || words.length).map(withoutNews)
  const name = words.slice(begin, named).filter(line => !/^\d{1,3}$/.test(line))
  const lasting = [...name, ...behind.filter(line => line && !isState(line))]
  const dated = words.map(line => (isDate(line) ? line : withoutNews(line))).filter(Boolean)
  return [lasting, dated, words].map(lines => lines.join('\n').slice(0, MAX_LENGTH))
}

/** What a row says, by the place: in another column, a number is that of another thing. States come and go. */
function saidAtPlaces(row: Element, controls: ReadonlySet<Element>): Map<string, string> {
  const cells = cellsOf(row).map(cell => wordsOf(cell, controls).filter(line => !isState(line)))
  const placeOf = (cell: number, at: number) => `${cell + 1}/${cells.length} ${at + 1}/${cells[cell]!.length}`
  return new Map(
    cells.flatMap((lines, cell) => lines.map((line, at): [string, string] => [placeOf(cell, at), line])),
  )
}

/** Stars to rate something, or seats, are told by their place alone. It counts as long as there are as many. */
function placeAmong(controls: Iterable<Element>, element: Element): string {
  const all = [...controls].sort((one, other) => (isBefore(one, other) ? -1 : 1))
  return `${all.indexOf(element) + 1}/${all.length}`
}

/**
 * Whether a control is the name of its row, as "Printer is jammed" is in a list of tickets: those in the rows beside say
 * something else each. Two can also be "Stop" and "Restart".
 */
function isNameOf(row: Element, control: Element): boolean {
  const rows = [...(row.parentElement?.children ?? [])].filter(each => isAlike(each, row))
  const at = [...row.getElementsByTagName(control.localName)].indexOf(control)
  const names = rows.flatMap(each => {
    const its = each.getElementsByTagName(control.localName)[at]
    return its ? ownText(its) : []
  })
  const isDistinct = names.length > 1 && new Set(names).size === names.length && names.every(isName)
  return isDistinct && (names.length > 2 || names.every(name => name.split(' ').length > 2))
}

const nameIn = (said: string) => said.split('\n').find(isName)

/** Where the links lead that hold a row's name. */
function addressesOn(row: Element, said: string): string[] {
  const name = nameIn(said)
  const links = [...row.querySelectorAll('a')].filter(link => name && linesOf(link).includes(name))
  return links.map(linkAddress).filter(Boolean)
}

/** What a row says but for its states and its numbers, such as "10.0.0.7", "412 MB" and "v2.3.1". */
const wordsIn = (said: string): string[] =>
  said
    .split('\n')
    .filter(line => !isState(line))
    .map(line => (isMeasured(line) ? line : oneLine(line.replace(/\S*\d\S*(?: [KMGT]i?B\S*)?/g, ''))))
    .filter(line => /\p{L}/u.test(line))

/** Whether one says the same but for a badge that has come or gone. Another text behind Bo's name is another thing of his. */
function isWordedAlike(one: string, other: string): boolean {
  const [some, others] = [wordsIn(one), wordsIn(other)]
  return some.every(line => others.includes(line)) || others.every(line => some.includes(line))
}

/** What tells a row from the others that have such a control, unless nothing does. */
function describeAmong(
  part: Element,
  element: Element,
  controls: ReadonlySet<Element>,
): RowMarks | undefined {
  const said = saidBy(part, controls).at(-1)!
  // Beside the only one of its kind, a price or a count alone is news.
  const isNews = (line: string) => line === '' || (controls.size === 1 && !isLasting(line) && !isDate(line))
  if (isOpenedBelow(part) || said.split('\n').every(isNews)) return undefined
  // A list around its only row says the same, until there are more.
  let up = 1
  while (saidBy(ancestor(element, up)!, controls).at(-1) !== said) up++
  const row = ancestor(element, up)!
  const rows = rowsOf(controls, up)
  // Some buttons show only in the row under the mouse, and some lists only on a phone.
  const others = [...rows].filter(each => !each.contains(row) && !row.contains(each) && isVisible(each))
  // A button that says the same in each row names none, and some come only with the mouse.
  const named = others.map(other => namesOnControls(other, controls)).filter(({ length }) => length > 0)
  const isOwn = (name: string) => others.length === 0 || named.some(names => !names.includes(name))
  const from = namesOnControls(row, controls).findIndex(isOwn)
  const say = (each: Element) =>
    saidBy(each, controls, from < 0 ? [] : namesOnControls(each, controls).slice(from))
  const told = others.map(other => ({ other, lines: say(other) }))
  const [lasting = '', dated = '', all = ''] = say(row)
  if (all === '') return undefined
  // "api" can stand under "Staging" and under "Production".
  const isAlone = (said: string, kind: Kind) =>
    !told.some(({ other, lines }) => lines.includes(said) && groupOf(other, kind) === groupOf(row, kind))
  const isNamed = lasting !== '' && !isDay(element) && isAlone(lasting, 'row')
  // "Running" below the name of each says only their state.
  const above = lasting === '' && told.length > 0 && !isDay(element) ? groupOf(row, 'row') : ''
  if (above && told.every(({ other }) => groupOf(other, 'row') !== above)) return { group: above }
  if (lasting === '' && controls.size === 1 && isNameOf(row, element))
    return { spot: NAME, group: groupOf(row, 'thing') }
  // Of days, and of rows that say the same, all that is written above tells which these are.
  if (!isNamed && !isAlone(all, 'day')) return undefined
  // Where a row has several, as for each day of a week, the others can be gone by the next replay.
  const spot = controls.size > rows.size && spotIn(row, element)
  const texts = new Set(told.flatMap(({ lines }) => lines[0]!.split('\n')))
  // "Invoice 12" above "Invoice 11" is the newest.
  const next = (told[0]?.lines[0] ?? '').split('\n')
  const isCounted = (line: string) =>
    next.some(
      other =>
        withoutNumbers(line) === withoutNumbers(other) &&
        line.localeCompare(other, 'en', { numeric: true }) > 0,
    )
  const isWorded = lasting
    .split('\n')
    .some(line => !texts.has(line) && isName(line) && !/^\S*\d\S*$/.test(line) && !isCounted(line))
  const isNewest =
    !isWorded && (others.length > 0 || !isLink(element)) && others.every(other => isBefore(row, other))
  const isOne = controls.size === 1 && !part.matches(LISTED)
  const taken = new Set(others.flatMap(other => addressesOn(other, lasting)))
  const thing = addressesOn(row, lasting).find(address => !taken.has(address))
  const group = groupOf(row, !isNamed || spot ? 'day' : isOne ? 'thing' : 'row')
  const marks = isNamed ? lasting : dated && isAlone(dated, 'day') ? dated : all
  const [name] = marks.split('\n')
  const says = ({ lines }: (typeof told)[number], line: string) => lines.at(-1)!.split('\n').includes(line)
  const own = all.split('\n').filter(line => told.length === 0 || told.some(each => !says(each, line)))
  const places = [...saidAtPlaces(row, controls)]
  const placesOfOwn = own.map(line => places.find(([, its]) => its === line)?.[0] ?? '')
  const isShared =
    name !== marks && told.some(({ lines }) => lines.some(each => each.split('\n')[0] === name))
  const hasSharedMail = own.some(line => line.includes('@') && told.some(each => says(each, line)))
  return {
    row: marks,
    up: String(up),
    ...(own.length > 0 && !isDay(element) && { own: own.join('\n'), places: placesOfOwn.join('\n') }),
    ...((isShared || hasSharedMail) && { shared: isShared ? 'yes' : 'mail' }),
    ...(group && { group }),
    ...(thing && { thing }),
    ...((spot || isNewest) && { spot: spot || FIRST }),
  }
}

/** Whether a part is most of the page, or what all pages of the site have. */
function isOfPage(part: Element): boolean {
  const [title, another] = document.querySelectorAll(`h1${NOT_WRITTEN}`)
  const hasTitle = title !== undefined && !another && part.contains(title)
  return part.matches(`body, main, ${FRAME}`) || (hasTitle && !isListed(part))
}

/** What can be the row of a control, the likeliest first. */
function rowsAround(element: Element, likes: readonly Element[]): Element[] {
  const around: Element[] = []
  for (let at = element.parentElement; at && !isOfPage(at); at = at.parentElement) around.push(at)
  const isLargest = (part: Element) =>
    likes.some(each => part.parentElement?.contains(each) && !part.contains(each))
  const isPartOfRow = ({ parentElement: body }: Element) => body?.matches(TALL_BODY) && isLargest(body)
  const rows = around.filter(part => (isListed(part) || isLargest(part)) && !isPartOfRow(part))
  // Of several like parts, only one can have such a control.
  const isOne = (part: Element) =>
    hasPeers(part) &&
    !part.querySelector(`${LISTED}, label`) &&
    linesOf(part).length <= MAX_TEXTS &&
    wordsOf(part, new Set([element])).some(isLasting)
  const part = likes.length === 0 && isAction(element) ? around.findLast(isOne) : undefined
  return part ? [...rows, part] : rows
}

/** What a link says but for its date or number: not a name such as "web-2". */
function seriesOf(link: Element): string | undefined {
  const text = ownText(link)
  if (isMonth(text) || isDate(text)) return ''
  return /#\d+$/.test(text) ? withoutNumbers(text) : undefined
}

/** Whether a link such as "December 2026" or "Build #412" stands above others with another month or a lower number. */
export function isNewestLink(link: Element): boolean {
  const series = isLink(link) && linkAddress(link) ? seriesOf(link) : undefined
  if (series === undefined) return false
  const [first, next] = [...document.getElementsByTagName('a')].filter(each => seriesOf(each) === series)
  if (first !== link || !next) return false
  return series === '' || ownText(link).localeCompare(ownText(next), 'en', { numeric: true }) > 0
}

/** What a part begins with: "Anna Berg · Rome", and "Anna Berg" alone. */
function beginsOf(part: Element): string[] {
  const [line] = linesOf(part)
  return line ? [line, line.split(/ [^\s\p{L}\d#]|, /u)[0]!] : []
}

/** What a row or a control begins with, if another one does, too, and leads elsewhere. */
function sharedName(element: Element): string | undefined {
  if (!ownText(element)) return undefined
  const address = linkAddress(element)
  const others = [...ofSameTag(element), ...likesOf(element)].filter(
    each => each !== element && isVisible(each) && !(address && linkAddress(each) === address),
  )
  const shared = new Set(others.flatMap(beginsOf))
  return beginsOf(element).find(name => shared.has(name))
}

/** What tells the row of a control from others, and where that is. */
export function describeRow(element: Element): RowMarks {
  if (isNewestLink(element)) return { spot: NEWEST }
  const twin = sharedName(element)
  const marks = { ...describeAround(element), ...(twin && { twin }) }
  // Above the only button of a form can stand the date of today.
  if (isDay(element) || likesOf(element).length === 0) return marks
  const headings = datesAbove(ancestor(element, Number(marks.up ?? 0))!).join('\n')
  return { ...marks, ...(headings && { headings: headings.slice(0, MAX_LENGTH) }) }
}

function describeAround(element: Element): RowMarks {
  const isOfThing = isAction(element) || isField(element)
  const address = isOfThing ? '' : linkAddress(element)
  // A menu at the top and one at the bottom can have the same link.
  const likes = likesOf(element).filter(each => !address || linkAddress(each) !== address)
  const isLone = likes.length === 0
  if (isLone && !isOfThing && !isDay(element)) return {}
  const controls = new Set([element, ...likes])
  // The month above a day can stand on a button, which is no part of what a row says.
  const hasMonth = isDay(element) && titlesAbove(element, 'day').some(isMonth)
  const isTold = ({ row = '', group = '' }: RowMarks) =>
    !hasMonth || `${row}\n${group}`.split('\n').some(isMonth)
  for (const row of isLone && isDay(element) ? [] : rowsAround(element, likes)) {
    const marks = describeAmong(row, element, controls)
    if (marks && isTold(marks)) return marks
  }
  // Some lists have no element around each of their rows.
  const row = titlesAbove(element, 'row').join('\n')
  const isSame = (each: Element) => titlesAbove(each, 'row').join('\n') === row
  if (!isLone && row && isTold({ row }) && (likes.length > MAX_ROWS || !likes.some(isSame)))
    return { row, up: '0' }
  if (!isDay(element) && (!isAction(element) || element.closest(FRAME))) return {}
  const group = groupOf(element, isDay(element) ? 'day' : 'thing')
  const spot = !isLone && ownText(element) && placeAmong(controls, element)
  const isAlone = isLone && /\d/.test(group)
  return { ...(group && { group }), ...(isAlone && { alone: 'yes' }), ...(spot && { spot }) }
}

/**
 * Whether a link to the recorded address is about the same thing, whatever else its row says by now. A short number in the
 * address can be a place in a list, but a long one is the thing's own.
 */
export function isSameThing(link: Element, { row = '', up, spot, href = '' }: StepTarget): boolean {
  if (spot === FIRST) return false
  const name = nameIn(row)
  const now = ancestor(link, Number(up))
  return (
    /\d{3}|\/\d/.test(href) ||
    (name !== undefined && now !== undefined && linesOf(now).some(line => isSameText(line, name)))
  )
}

/** A value that is asked at each run can be typed in other letters than the page has. */
const isSameText = (one: string, other: string) => one.toLowerCase() === other.toLowerCase()

/** Whether a row says the recorded lines in their order. */
function isSaid(recorded: string, said: string): boolean {
  const lines = said.toLowerCase().split('\n')
  let at = 0
  let mayPass = false
  for (const line of recorded.toLowerCase().split('\n')) {
    if (line !== ANYTHING) {
      at = mayPass ? lines.indexOf(line, at) : at
      if (lines[at] !== line) return false
      at++
    }
    mayPass = line === ANYTHING
  }
  return mayPass || at === lines.length
}

/** A recorded title as it is today, if it is the one that is there now. */
function withNewNumbers(recorded: string, now: string): string {
  const numbers = now.match(/\d+/g) ?? []
  return recorded.replace(/\{number\}|\d+/g, part => {
    const number = numbers.shift() ?? part
    return part === NEW_NUMBER ? number : part
  })
}

const isSameTitle = (now: string, recorded: string) =>
  recorded.endsWith(ANYTHING) ? beginsWith(now, recorded) : isSameText(now, withNewNumbers(recorded, now))

/** Those of like controls that are in the recorded row. */
export function inOwnRow(found: Element[], target: StepTarget): Element[] {
  const { row: recorded, up, place, heading, group, spot, thing } = target
  const elements = withoutCopies(found)
  const [element] = elements
  if (!element || !(recorded || heading || group || spot)) return elements
  // More can stand above it by now. All the words above a day would say too little of another list.
  const isUnder = (part: Element, kind: Kind) => {
    const now = groupOf(part, kind)
    const isTold = kind !== 'day' || isDay(element)
    const isThere = (line: string) => now.split('\n').some(each => isSameTitle(each, line))
    return isSameTitle(now, group!) || (isTold && group!.split('\n').every(isThere))
  }
  const isInGroup = (part: Element) =>
    (!group || KINDS.some(kind => isUnder(part, kind))) &&
    (!heading || datesAbove(part).some(line => isSameTitle(line, heading)))
  const controls = new Set([...elements, ...likesOf(element)])
  if (group?.includes(NEW_NUMBER) && controls.size > 1) return []
  if (spot === NAME) {
    const [own, another] = [...controls].filter(isInGroup)
    return own && !another ? [own] : []
  }
  if (!recorded) {
    const own = elements.filter(each => isInGroup(each) && (!spot || placeAmong(controls, each) === spot))
    // The recorded place tells nothing under another heading.
    return heading && own.length > 1 ? [] : own
  }
  const levels = Math.max(0, Number(up))
  if (levels === 0 && controls.size > MAX_ROWS) return []
  const lines = recorded.split('\n').filter(line => line !== ANYTHING)
  const [name = ''] = lines
  // The replay has written into some by now.
  const nameOn = (row: Element) => namesOnControls(row, controls, name).filter(each => isSameText(each, name))
  const sayings = (row: Element) =>
    levels === 0 ? [titlesAbove(row, 'row').join('\n')] : saidBy(row, controls, nameOn(row))
  const all = [...rowsOf(controls, levels)]
  const rows = all.filter(
    row => isInGroup(row) && (isVisible(row) || elements.some(each => row.contains(each))),
  )
  const isAtPlace = (row: Element) =>
    !place || isSameText(saidAtPlaces(row, controls).get(place) ?? '', lines.at(-1)!)
  const same = rows.filter(row => sayings(row).some(said => isSaid(recorded, said)) && isAtPlace(row))
  // A name that leads to the same address is that of the same thing, whatever numbers are behind it by now.
  const isLinked = (row: Element) =>
    addressesOn(row, recorded).includes(thing!) && isWordedAlike(recorded, sayings(row)[0]!)
  const [own, another] = same.length > 0 || !thing ? same : rows.filter(isLinked)
  if (!own || another) return []
  if (spot === FIRST && all.some(row => isBefore(row, own))) return []
  const isInSpot = (each: Element) => !spot || spot === FIRST || spotIn(own, each) === spot.trimEnd()
  return elements.filter(each => ancestor(each, levels) === own && isInSpot(each))
}
