import { ANYTHING, type SaidPlace, type SkillStep, type SkillValues } from '../../messages/skills.ts'
import { saysAsked } from './foundThings.ts'
import { MIN_LENGTH, numbersIn, saysWhole, textBefore } from './mentions.ts'
import { isSearch } from './ownThings.ts'
import { askedName, fieldName, withValues } from './steps.ts'
import { fingerprint, isAnother } from './told.ts'

/**
 * Whom a search has found is told by the texts about a control, in several kinds: its titles, the fields beside it, and the texts
 * around it. Another day, it is the one who is asked for if two things hold:
 * - The texts say what is asked for behind the same words as at the recording: the total of an order is not its number.
 * - Where the search had brought somebody else then, it has done so again: with nobody found, the page stays as it was.
 */

/** The first kind of texts in which a search has brought anything. A line that only repeats it tells of nothing. */
export function kindOfNews(
  about: readonly string[][] = [],
  search: { text: string; said: string } | undefined,
): number | undefined {
  const isNew = (line: string) => search && !search.said.includes(line) && !saysWhole(line, search.text)
  const kind = about.findIndex(lines => lines.some(isNew))
  return kind < 0 ? undefined : kind
}

const wordsOf = (text: string) => (text.match(/\p{L}+/gu) ?? []).join(' ')

/** "Order" for both "Order 1041" and the "1041" in the line below "Order". */
const wordsBefore = (lines: readonly string[], at: number, value: string) =>
  wordsOf(textBefore(lines[at]!, value) ?? '') || wordsOf(lines[at - 1] ?? '')

const linesWith = (lines: readonly string[], value: string) =>
  [...lines.keys()].filter(at => saysWhole(lines[at]!, value))

/** Where the texts about a thing say what has found it. */
const placesOf = (about: readonly string[][], name: string, value: string): SaidPlace[] =>
  about.flatMap((texts, kind) => {
    const lines = linesWith(texts, value)
    const words = lines.map(at => wordsBefore(texts, at, value)).filter(Boolean)
    return lines.length > 0 ? { name, kind, lines, behind: words.map(fingerprint) } : []
  })

/** A number or an address leads to what has a name of its own: that stands above all that can be done with it. */
const isLookup = (step: SkillStep, value: string) =>
  'el' in step &&
  (isSearch(step.el) ||
    value.includes('@') ||
    (numbersIn(value).length > 0 && (value.match(/\p{L}+/gu) ?? []).length < 2))

/** "Go to staff number" shows one row of many, and may leave no mark there. */
const POINTS = /\b(?:go|jump|skip|scroll) to\b|\bgehe? zu\b|\baller à|\bir a\b|\bvai a\b|\bga naar\b/i

/** Notes of each thing by which asked texts it may have been found, unless it says them. */
export function traceFinders() {
  let asked: { name: string; value: string; isLookup: boolean; isPointer: boolean }[] = []
  return (step: SkillStep, value: string): SkillStep => {
    const { peers, about = [], news, ...kept } = step
    if (kept.t === 'navigate') asked = []
    const finders = asked
    const name = askedName(kept)
    if (name && value && 'el' in kept) {
      const isPointer = POINTS.test(fieldName(kept.el))
      asked = [...asked, { name, value, isLookup: isLookup(kept, value), isPointer }]
    }
    if (finders.length === 0 || !('el' in kept)) return kept
    const own = Object.values({ ...kept.el, group: '' }).join('\n')
    const sought = finders.filter(each => each.isLookup)
    const lookups = sought.map(each => each.name)
    const isUnderTitle = lookups.length > 0 && kept.el.group !== undefined
    const names = finders.map(each => each.name)
    if (saysAsked(own, names) || !(peers || isUnderTitle || news !== undefined)) return kept
    const isPointedAt = finders.at(-1)!.isPointer && kept.el.row !== undefined
    const saidAt = sought.flatMap(({ name, value }) =>
      value.length < MIN_LENGTH ? [] : placesOf(about, name, value),
    )
    return {
      ...kept,
      foundBy: Object.fromEntries(finders.map(each => [each.name, fingerprint(each.value)])),
      ...(saidAt.length > 0 && { saidAt }),
      ...(news !== undefined && { news }),
      ...(lookups.length > 0 && { lookups }),
      ...(peers && {
        peers: { ...peers, names: peers.names.map(fingerprint), isMarked: peers.isMarked || isPointedAt },
      }),
    }
  }
}

/**
 * Whether the texts say a value behind the same words as at the recording. Where those were a name, today's has another one before
 * it: then it must be in the same line. What was there `before` the search, such as a list, says it anywhere.
 */
function isSaidAgain(
  { behind, lines }: SaidPlace,
  before: readonly string[],
  now: readonly string[],
  value: string,
): boolean {
  const isKnown = (words: string) => behind.includes(fingerprint(words))
  const hasWords = now.some(line => isKnown(wordsOf(line.replace(/\d.*/, ''))))
  return linesWith(now, value).some(
    at =>
      before.includes(now[at]!) || isKnown(wordsBefore(now, at, value)) || (!hasWords && lines.includes(at)),
  )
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
  { about, saidAt = [], news, foundBy = {} }: SkillStep,
  before: readonly string[][],
  now: readonly string[][],
  params: SkillValues,
): boolean {
  // An older skill knows that they said it, and not where.
  if (about) return false
  const todays = (name: string) => params[name]?.trim() ?? ''
  const isSaid = (place: SaidPlace) => {
    const texts = now[place.kind] ?? []
    const old = news === undefined ? texts : (before[place.kind] ?? [])
    return isSaidAgain(place, old, texts, todays(place.name))
  }
  if (!saidAt.every(isSaid)) return false
  const old = news === undefined ? [] : (before[news] ?? [])
  return old.length === 0 || isReplaced(old, now[news!] ?? [], Object.keys(foundBy).map(todays))
}

/** Under the name of another customer stand the same buttons. Only a title that has said what is asked for must do so again. */
export function ofToday(step: SkillStep, params: SkillValues): SkillStep {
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
