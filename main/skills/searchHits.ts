import {
  ANYTHING,
  type SaidPlace,
  type SkillStep,
  type SkillValues,
  type StepTarget,
} from '../../messages/skills.ts'
import { isNamedByAsked, rowOf, saysAsked, withoutTwin } from './foundThings.ts'
import { isKey, MIN_LENGTH, saysWhole, withGaps } from './mentions.ts'
import { isSearch } from './ownThings.ts'
import { askedName, fieldName, withValues } from './steps.ts'
import { fingerprint, isAnother } from './told.ts'

/**
 * Whom a search has found is told by the texts about a control, in several kinds: its titles, the fields beside it, the texts
 * around it, and if those don't say it, the whole page. Another day, it is the one who is asked for if two things hold:
 * - The texts say what is asked for in the same places as at the recording: the total of an order is not its number.
 * - Where the search had brought somebody else then, it has done so again: with nobody found, the page stays as it was.
 */

const isNumber = (value: string) => /\d/.test(value) && !value.includes('@')

/** What stands nowhere near a control: the texts of the whole page, and those with its links. */
const WHOLE_PAGE = 3
const WITH_LINKS = 4

/** The first kind of texts in which a search has brought anything. A line that only repeats it tells of nothing. */
export function kindOfNews(
  about: readonly string[][] = [],
  search: { text: string; said: string } | undefined,
): number | undefined {
  const isNew = (line: string) => search && !search.said.includes(line) && !saysWhole(line, search.text)
  const kind = about.slice(0, WHOLE_PAGE).findIndex(lines => lines.some(isNew))
  return kind < 0 ? undefined : kind
}

/** "a {} € 0" for "Order {} · €89", and "a @" for "Anna Berg, anna@shop.test". */
function shapeOf(line: string): string {
  const parts = line.match(/\{\.?\}|\S+@\S+|\p{L}+|\d+|\p{Sc}/gu) ?? []
  const kinds = parts.map(part =>
    part.includes('@') ? '@' : part.replace(/\p{L}+/u, 'a').replace(/\d+/, '0'),
  )
  return kinds.filter((kind, at) => kind !== kinds[at - 1]).join(' ')
}

/** "Order {}" of "Order {} was paid", or "{} a" for "{} Bonn" with the line above: no word behind a value tells what it is. */
const besideGap = (lines: readonly string[], at: number) =>
  /^[^{]*[\p{L}\d]/u.test(lines[at]!)
    ? lines[at]!.replace(/[^}]*$/, '')
    : `${lines[at - 1] ?? ''}\n${shapeOf(lines[at]!)}`

/** Whether the whole page tells more of the thing. To read all of it takes its time. */
export const needsPage = ({ saidAt = [] }: SkillStep): boolean =>
  saidAt.some(({ kind }) => kind >= WHOLE_PAGE)

/** Where texts about a thing say a value. A skill keeps only traces of that. */
function placesIn(texts: readonly string[], value: string) {
  const lines = texts.map(line => withGaps(line, value))
  const said = [...lines.keys()].filter(at => lines[at] !== texts[at])
  const shape = [value, ...lines].map(shapeOf).join('\n')
  return {
    said: said.map(at => texts[at]!),
    beside: said.map(at => besideGap(lines, at)),
    // Who types "Anna" has found "Anna Berg", but "155 EUR" is no order.
    shape: /\d/.test(value) ? shape : shape.replaceAll('{} a', '{}'),
  }
}

/**
 * Where the texts about a thing say what has found it. Of a search, it is kept also where they don't: another day, the number
 * that is asked for can be somebody's total there.
 */
function placesOf(about: readonly string[][], name: string, value: string, isSought: boolean): SaidPlace[] {
  const places = about.map((texts, kind) => {
    const { beside, shape } = placesIn(texts, value)
    return { name, kind, beside: beside.map(fingerprint), shape: fingerprint(shape) }
  })
  const isSaid = ({ beside }: SaidPlace) => beside.length > 0
  if (!isSought) return places.slice(0, WHOLE_PAGE).filter(isSaid)
  // A button can stand beside the total of an order, far below its number, and beside "Search: 3004", far below that total.
  const texts = places.slice(0, isNumber(value) ? WITH_LINKS : WHOLE_PAGE)
  return texts.some(isSaid) ? texts : [...texts, ...places.slice(WITH_LINKS).filter(isSaid)]
}

const isFirstIn = (target: StepTarget, value: string) => rowOf(target)?.split('\n')[0] === value

/** What the texts near a row say beside the value that it begins with. */
const withoutFirst = (about: readonly string[][], value: string) =>
  about.slice(0, WHOLE_PAGE).map(lines => {
    const first = lines.indexOf(value.toLowerCase())
    return lines.filter((_line, at) => at !== first)
  })

/** What it finds has a name of its own: that stands above all that can be done with it. */
const isLookup = (step: SkillStep, value: string) => 'el' in step && (isSearch(step.el) || isKey(value))

/** "Go to staff number" shows one row of many, and may leave no mark there. */
const POINTS = /\b(?:go|jump|skip|scroll) to\b|\bgehe? zu\b|\baller à|\bir a\b|\bvai a\b|\bga naar\b/i

/** Notes of each thing by which asked texts it may have been found, unless it goes by them. */
export function traceFinders() {
  let asked: { name: string; value: string; isLine: boolean; isLookup: boolean; isPointer: boolean }[] = []
  /** Whether no step yet was done to what the last search has found. */
  let isSearching = false
  return (step: SkillStep, value: string): SkillStep => {
    const { peers, about = [], news, ...kept } = step
    if (kept.t === 'navigate') {
      asked = []
      isSearching = false
    }
    const finders = asked
    const name = askedName(kept)
    if (name && value && 'el' in kept) {
      const isPointer = POINTS.test(fieldName(kept.el))
      const isLine = kept.el.tag === 'input'
      asked = [...asked, { name, value, isLine, isLookup: isLookup(kept, value), isPointer }]
      isSearching ||= isSearch(kept.el)
    }
    if (finders.length === 0 || !('el' in kept)) return kept
    // A number before a row that a search has brought can also be there to repeat that search.
    const isRepeated = ({ name, value, isLookup }: (typeof finders)[number]) =>
      news !== undefined && isLookup && isNumber(value) && isFirstIn(kept.el, `{${name}}`)
    const names = finders.filter(each => !isRepeated(each)).map(each => each.name)
    const isNamed = isNamedByAsked(kept.el, names)
    // Any other line of a card may only repeat the search.
    const inRow = finders.filter(each => saysAsked(rowOf(kept.el), [each.name]))
    const isSaid = isNamed || inRow.length > 0
    const isOfSearch = isSearch(kept.el) || !(peers || isSaid)
    const isUntold = isSearching && !isOfSearch && !isSaid
    // A link only leads on.
    const mustBeTold = isUntold && !kept.el.href
    const foundBy = isSaid ? inRow : finders
    // Another comment can have more lines.
    const places = foundBy.flatMap(({ name, value, isLine, isLookup }) => {
      const texts = isFirstIn(kept.el, `{${name}}`) ? withoutFirst(about, value) : about
      const isSought = isLookup && (news !== undefined || mustBeTold)
      return isLine && value.length >= MIN_LENGTH ? placesOf(texts, name, value, isSought) : []
    })
    const isTied = isSaid || news !== undefined || places.some(({ beside }) => beside.length > 0)
    if (isTied && !isOfSearch) isSearching = false
    if (isNamed) return kept
    const isLeft = mustBeTold && !isTied
    const traces = {
      foundBy: Object.fromEntries(foundBy.map(each => [each.name, fingerprint(each.value)])),
      ...((isLeft || places.length > 0) && { saidAt: isLeft ? [] : places }),
    }
    if (isSaid) return { ...kept, ...traces }
    const lookups = finders.flatMap(each => (each.isLookup ? each.name : []))
    const isUnderTitle = lookups.length > 0 && kept.el.group !== undefined
    if (!(peers || isUnderTitle || news !== undefined)) return kept
    const isPointedAt = finders.at(-1)!.isPointer && kept.el.row !== undefined
    return {
      ...kept,
      ...traces,
      ...(news !== undefined && { news }),
      ...(lookups.length > 0 && { lookups }),
      ...(isUntold && kept.el.href && kept.el.row && { isHit: true as const }),
      ...(peers && {
        peers: { ...peers, names: peers.names.map(fingerprint), isMarked: peers.isMarked || isPointedAt },
      }),
    }
  }
}

/**
 * Whether the texts say a value in each place where they did at the recording: above somebody else, a page can repeat what was
 * searched for. A place is known by what stands right beside it. Where that was a name, today's is another one: then all texts must
 * be of the same shape. A number in any other place is that of something else, but a link far from the control tells nothing: many a
 * page lists what was seen last.
 */
function isSaidAgain(
  { name, kind, beside, shape }: SaidPlace,
  saidAt: readonly SaidPlace[],
  now: readonly string[][],
  value: string,
): boolean {
  const today = placesIn(now[kind] ?? [], value)
  if (fingerprint(today.shape) === shape) return true
  const traces = today.beside.map(fingerprint)
  // The whole page says again what stands near the control, and has to say it only where nothing there did.
  const near = kind < WHOLE_PAGE ? [] : now.slice(0, WHOLE_PAGE).flat()
  const isElsewhere = traces.some((each, at) => !beside.includes(each) && !near.includes(today.said[at]!))
  if (isNumber(value) && kind < WITH_LINKS && isElsewhere) return false
  const isSaidNear = saidAt.some(
    each => each.name === name && each.kind < WHOLE_PAGE && each.beside.length > 0,
  )
  return (kind >= WHOLE_PAGE && isSaidNear) || beside.every(each => traces.includes(each))
}

/** Whether another thing has come in place of the one that was there. */
function isReplaced(before: readonly string[], now: readonly string[], asked: readonly string[]): boolean {
  const fresh = now.filter(line => !before.includes(line))
  if (fresh.length === now.length) return now.length > 0
  // "No results" can stand among the titles, too, and one of them repeat what was searched for in vain.
  const isGone = before.some(line => !now.includes(line))
  return isGone && fresh.some(line => !asked.some(value => saysWhole(line, value)))
}

/** Whether the texts about a control are those of what is asked for. `before` are those from before the search. */
export function isAskedFor(
  step: SkillStep,
  before: readonly string[][],
  now: readonly string[][],
  params: SkillValues,
): boolean {
  const { about, saidAt, news, foundBy = {} } = step
  // An older skill knows that they said it, and not where.
  if (about || saidAt?.length === 0) return false
  const todays = (name: string) => params[name]?.trim() ?? ''
  const isSaid = (place: SaidPlace) => {
    const value = todays(place.name)
    const isFirst = 'el' in step && isFirstIn(step.el, value)
    return isSaidAgain(place, saidAt!, isFirst ? withoutFirst(now, value) : now, value)
  }
  if (saidAt && !saidAt.every(isSaid)) return false
  const old = news === undefined ? [] : (before[news] ?? [])
  return old.length === 0 || isReplaced(old, now[news!] ?? [], Object.keys(foundBy).map(todays))
}

/** Under the name of another customer stand the same buttons. Only a title that has said what is asked for must do so again. */
export function ofToday(recorded: SkillStep, params: SkillValues): SkillStep {
  const step = withoutTwin(recorded, params)
  const { foundBy = {}, lookups = [] } = step
  const isRenamed = lookups.some(name => isAnother({ [name]: foundBy[name] ?? '' }, params))
  if (!('el' in step) || !isRenamed) return withValues(step, params)
  const { group = '', ...el } = step.el
  const titles = group
    .split('\n')
    .filter(line => Object.keys(foundBy).some(name => line.includes(`{${name}}`)))
    .map(line => line.replace(/\}.+/, `}${ANYTHING}`))
  const today = { ...el, ...(titles.length > 0 && { group: titles.join('\n') }) }
  return withValues({ ...step, el: today }, params)
}
