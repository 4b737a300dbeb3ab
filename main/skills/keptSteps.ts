import { isMonth, namesDay, withoutDates } from '../../ext/passingTexts.ts'
import { isRecord } from '../../messages/define.ts'
import { ANYTHING, NEW_NUMBER, type SkillStep, type StepTarget } from '../../messages/skills.ts'
import { literal } from '../../platform/extensions/shared/matchPatterns.ts'
import {
  askedName,
  cleanStep,
  fieldName,
  isCut,
  linesOfValue,
  TYPED_LENGTH,
  textOf,
  withoutCodes,
  withTexts,
} from './steps.ts'
import { type AskedValues, asWord, fingerprint, traceAnswers, traceOf, withName } from './told.ts'

/** A shorter value stands in many a text by chance. */
const MIN_LENGTH = 3
/** A name has up to 60 characters, with its number. */
const NAME_LENGTH = 54
/** A shorter one without a mark can be that of a step, or an amount. */
const THING_NUMBER = /#\d+|\d{3,}/g

/** "ann" has found "Anna Berg": another day, that is somebody else. */
const goesOnFrom = (text: string, value: string) =>
  new RegExp(`(?<![\\p{L}\\d])${literal(value)}`, 'iu').test(text)

const wordsOf = (text: string) => text.toLowerCase().match(/\p{L}+|\d+/gu) ?? []

const asPhrase = (words: readonly string[]) => ` ${words.join(' ')} `

/**
 * Also puts the name where a page has cut the text anew, as it does where it colours code: three words in a row are the
 * user's, and so are those of a whole line. Some are left out there: what comes twice, and numbers.
 */
function withoutParts(text: string, value: string, name: string): string {
  const sources = [value, ...value.split('\n')].flatMap(part => {
    const words = wordsOf(part)
    const worded = words.filter(word => !/\d/.test(word))
    return [words, worded].flatMap(each => [each, [...new Set(each)]].map(asPhrase))
  })
  const words = [...text.matchAll(new RegExp(`\\{${literal(name)}(?::\\d+)?\\}|\\p{L}+|\\d+`, 'gu'))]
  let told = ''
  let from = 0
  for (let at = 0; at < words.length; at++) {
    const phraseTo = (end: number) => asPhrase(words.slice(at, end).map(([word]) => word.toLowerCase()))
    let end = at
    // A long text is cut off within a word.
    while (end < words.length && sources.some(source => source.includes(phraseTo(end + 1).trimEnd()))) end++
    if (end - at < 2 || (end - at === 2 && !sources.includes(phraseTo(end)))) continue
    const last = words[end - 1]!
    told += `${text.slice(from, words[at]!.index)}{${name}}`
    from = last.index + last[0].length
    at = end - 1
  }
  return told + text.slice(from)
}

/** Puts "{Order number}" in place of a value that is asked at each run, and leaves out an address that holds it. */
function withoutValue(step: SkillStep, value: string, name: string): SkillStep {
  const told = withTexts(step, text => withName(text, value, name))
  if (step.t === 'click' && told.t === 'click')
    for (const field of ['row', 'own', 'group'] as const) {
      const lines = told.el[field]?.split('\n')
      const known = field === 'group' ? `{${name}}${ANYTHING}` : `{${name}}`
      if (lines) told.el[field] = lines.map(line => (goesOnFrom(line, value) ? known : line)).join('\n')
    }
  // "Edit" beside somebody else leads elsewhere.
  if (step.t === 'click' && told.t === 'click' && told.el.row !== step.el.row) {
    delete told.el.href
    delete told.el.thing
  }
  const inAddress = encodeURIComponent(value).toLowerCase()
  const isIn = (address: string) => address.replaceAll('+', '%20').toLowerCase().includes(inAddress)
  // "/posts/my-new-plan"
  const phrase = asPhrase(wordsOf(value))
  const isNamedBy = (mark: string) => /\S \S/.test(phrase) && asPhrase(wordsOf(mark)).includes(phrase)
  for (const el of [...('el' in told ? [told.el] : []), ...(told.filled?.flat() ?? [])])
    for (const field of ['href', 'thing', 'id', 'css'] as const) {
      const mark = el[field] ?? ''
      const isAddress = field === 'href' || field === 'thing'
      if (isNamedBy(mark) || (isAddress && isIn(mark))) delete el[field]
    }
  return told
}

interface AskedText {
  name: string
  value: string
  keepsFocus: boolean
  /** An editor has no list of suggestions, but buttons that leave it the focus. */
  isLine: boolean
}

/** Another day, other suggestions come for a text. One that was known by other words would be the recorded one. */
function asChoice(step: SkillStep, { name, value, keepsFocus, isLine }: AskedText): SkillStep {
  if (step.t !== 'click') return step
  const { tag, role, text = '' } = step.el
  const chosenFor = `{${name}}`
  // Who has typed the whole name wants nothing that only begins like it.
  if (text === chosenFor) return step
  const isUnmarkedRow = keepsFocus && isLine && !role && !/^(?:a|button|input|label|summary)$/.test(tag)
  const isNamed = text.includes(chosenFor)
  const isLike = isNamed || goesOnFrom(text, value)
  // Many a tab is an unmarked "li", too.
  const isInList = role === 'option' || isUnmarkedRow || (tag === 'li' && (keepsFocus || isLike))
  if (!isInList && !(keepsFocus && isLike)) return step
  const el = isNamed ? step.el : { tag, ...(role && { role }), text: chosenFor }
  // "Bob Stone" is not the beginning of "Bob Stonewall".
  return { ...step, el: { ...el, chosenFor: isNamed ? `${chosenFor} ` : chosenFor } }
}

interface Asked {
  name: string
  value: string
  /** What the page calls it: "Anna Berg" for "anna". */
  whole: string
}

/** Who knows somebody by a word may mean more by it. */
function wholeName(value: string, lines: readonly string[]): string {
  const line = lines.find(line => line.toLowerCase().startsWith(value.toLowerCase()))
  if (/[\s\d]/.test(value) || !line) return value
  return line.slice(0, value.length) + line.slice(value.length).match(/^\p{L}*(?: \p{Lu}[\p{L}-]+)*/u)![0]
}

/** All that is asked at each run, with what stood for it at the recording. */
function readAsked(steps: readonly (SkillStep & { recorded: string })[]): Asked[] {
  const told = steps.flatMap(each => ('el' in each ? [each.el.text, each.el.row] : []))
  const lines = told.flatMap(text => text?.split('\n') ?? [])
  return steps.flatMap(step => {
    const name = askedName(step)
    const value = step.recorded
    return name && value ? { name, value, whole: wholeName(value, lines) } : []
  })
}

/** "1,250" is 1250. A shorter number is that of many a thing. */
const numbersIn = (text: string): string[] =>
  (text.match(/\d(?:[\d.,\s/-]*\d)?/g) ?? [])
    .map(number => number.replace(/\D/g, ''))
    .filter(({ length }) => length >= MIN_LENGTH)

/**
 * By these a text can speak of it: "Hi Anna" to "anna.berg@shop.test", or to Anna Berg. No word of "Lamp in the hall is
 * broken" is a name.
 */
function namesOf(whole: string): string[] {
  const isAddress = whole.includes('@')
  const words = whole.replace(/@.*/, '').match(/\p{L}{3,}/gu) ?? []
  if (isAddress || words.length === 1) return words
  const names = words.filter(word => /^\p{Lu}/u.test(word))
  return names.length * 2 > words.length ? names : []
}

/**
 * "Dear Anna Berg" is meant for the one who is asked for, and so is "Hi Anna". Only the agent knows what to write there. A
 * field of one line that holds nothing else has a value of its own: the sender can live in "Bern", too.
 */
function withMentions(step: SkillStep, asked: readonly Asked[]): SkillStep {
  if (step.t !== 'type' || !step.value || isCut(step.value)) return step
  const text = step.value
  const isLine = step.el.tag === 'input'
  // "order" is none in "in order to", but "anna@shop.test" is Anna's.
  const names = text.match(/\S+@\S+|\p{Lu}\p{L}+/gu)?.join(' ') ?? ''
  const numbers = numbersIn(text)
  const mentioned = asked.filter(({ value, whole }) => {
    if (isLine && text.trim().toLowerCase() === value.toLowerCase()) return false
    const own = numbersIn(value)
    if (own.length > 0 && !value.includes('@'))
      return own.some(number => numbers.includes(number)) || namesDay(text, value)
    const isWhole = /\p{L}/u.test(value) && asWord(value, /\s/.test(value) ? 'iu' : 'u').test(text)
    return isWhole || namesOf(whole).some(name => asWord(name, 'iu').test(names))
  })
  const mentions = Object.fromEntries(mentioned.map(({ name, value }) => [name, fingerprint(value)]))
  return { ...step, ...(mentioned.length > 0 && { mentions }) }
}

/**
 * Gives each value that is asked for a name of its own: a van goes from one "City" to another, and "{Name}" in the text of a
 * campaign stands for each reader's.
 */
function nameOnce(sent: unknown) {
  const taken = new Set([NEW_NUMBER.slice(1, -1)])
  const said = JSON.stringify(sent)
  const isTaken = (name: string) => taken.has(name) || said.includes(`{${JSON.stringify(name).slice(1, -1)}`)
  return (step: SkillStep): SkillStep => {
    const name = askedName(step)
    if (!name) return step
    let param = name
    for (let count = 2; isTaken(param); count++) param = `${name.slice(0, NAME_LENGTH)} (${count})`
    taken.add(param)
    return { ...step, param } as SkillStep
  }
}

const SEARCH = /search|find|filter|query|such|cherch|busc|cerca|zoek|szuk|^q$/i

/** Whether it is a field or a button to search with: what is found by a text was there before. */
const isSearch = ({ type = '', label = '', aria = '', ph = '', name = '', text = '' }: StepTarget) =>
  [type, label, aria, ph, name, text].some(each => SEARCH.test(each))

/**
 * What the task itself makes, such as "Order 501", has a number each time that no step before has told. On a page of its own
 * any number will do. In a list, the one of the recording still stands beside it, and only the agent knows which is which:
 * it is known there by a text that the task has sent.
 */
function leaveOwnThings() {
  let filled: string[] = []
  let isSent = false
  let known = ''
  const written = new Set<string>()
  const made = new Set<string>()
  const newNumbers = (text: string) => {
    const lines = text.split('\n').filter(line => !isMonth(line))
    return (withoutDates(lines.join('\n')).match(THING_NUMBER) ?? []).filter(
      number => !known.includes(number),
    )
  }
  const isOwnInList = ({ text = '', row = '', href }: StepTarget) => {
    const lines = `${text}\n${row}`.toLowerCase().split('\n')
    const isNamed = lines.some(line => written.has(line))
    // The address of a link is that of the recorded one, whatever it says.
    if (isNamed && href !== undefined) return true
    // A whole row can be what is clicked.
    const holdsName = [...written].some(each => each.length >= MIN_LENGTH && asWord(each, 'iu').test(text))
    return (isNamed || holdsName) && newNumbers(lines.join('\n')).length > 0
  }
  return (step: SkillStep, value: string): SkillStep => {
    const el = 'el' in step ? step.el : undefined
    const { group = '', href } = el ?? {}
    const isLeft = step.t === 'click' && isOwnInList(step.el)
    if (el?.alone && isSent) for (const number of newNumbers(group)) made.add(number)
    if (step.t === 'navigate' || href || (step.t === 'click' && isSearch(step.el))) {
      filled = []
      isSent = false
    } else if (step.t === 'type' || step.t === 'select') {
      const isOther = isSearch(step.el) || (step.t === 'type' && step.besidePassword)
      const name = askedName(step)
      if (!isOther && value) filled.push(name ? `{${name}}` : value)
    } else if (step.t !== 'login') {
      for (const text of filled) written.add(text.toLowerCase())
      isSent ||= step.t === 'click' && group !== '' && filled.length > 0
    }
    known += JSON.stringify(step) + value
    if (isLeft) return { ...step, isOwn: true }
    if (!el?.alone || made.size === 0) return step
    const told = group.replace(THING_NUMBER, number =>
      made.has(number) ? number.replace(/\d+/, NEW_NUMBER) : number,
    )
    return { ...step, el: { ...el, group: told } } as SkillStep
  }
}

/** "{Text:2}" is a line of such a value. */
const saysAsked = (text: string | undefined, names: readonly string[]) =>
  names.some(name => text?.includes(`{${name}}`) || text?.includes(`{${name}:`))

/** Whether a text names a thing by nothing but what is asked at each run: "Anna Berg", "#1043" or "Invoice 1043". */
function namesAsked(text: string, asked: AskedValues): boolean {
  const [, before = '', name] = /^([^{}]*)\{([^{}]+)\}$/.exec(text) ?? []
  const isNumber = asked.some(([its, value]) => its === name && /\d$/.test(value))
  return name !== undefined && (isNumber ? /^(?:\p{L}+[ -]?)?[^\p{L}\d]?$/u : /^[^\p{L}\d]?$/u).test(before)
}

/**
 * Behind another name than "Anna Berg" stands another city, and beside another order somebody else. Of several rows with a name,
 * only the whole tells which it is.
 */
function withNameOfRow(step: SkillStep, asked: AskedValues): SkillStep {
  if (step.t !== 'click' || step.isOwn || step.el.shared) return step
  const { row = '', up, thing: _thing, spot, group, ...alone } = step.el
  const { tag, text = '' } = alone
  // "Pay 250" is no name.
  const isName = namesAsked(text, asked) && (tag === 'a' || !/^\p{L}/u.test(text))
  if (row && isName && !row.includes('{')) return { ...step, el: { ...alone, ...(group && { group }) } }
  const [first = '', ...others] = row.split('\n')
  if (!namesAsked(first, asked)) return step
  // The month that is asked for need not be the newest.
  const el = spot === 'first' ? { ...alone, row, ...(up && { up }) } : step.el
  const isWhole = others.length === 0 || others.some(line => line.includes('{'))
  return { ...step, el: isWhole ? el : { ...el, row: `${first}\n${ANYTHING}` } }
}

/**
 * Who has typed "December 2026" and gone to "INV-7700, December 2026" wants the row of another month then, whatever number it
 * has. Behind "Anna Berg", the month can be there by chance: with another one, the agent goes on.
 */
function withAskedLine(step: SkillStep, asked: AskedValues): SkillStep {
  if (!('el' in step)) return step
  const { own = '', ...el } = step.el
  const names = asked.map(([name]) => name)
  const lines = own.split('\n').map(line => {
    // Only the agent can write "2026-12-24" as the page does.
    const [name] = asked.find(([, value]) => namesDay(line, value)) ?? []
    return name === undefined || saysAsked(line, names) ? line : `{${name}}`
  })
  const at = lines.findIndex(line => saysAsked(line, names))
  const marks = el.row?.split('\n') ?? []
  if (at < 0 || saysAsked(marks[0], names) || saysAsked(el.text, names)) return { ...step, el }
  const isNumber = (line: string) => namesAsked(lines[at]!, asked) && line.search(THING_NUMBER) >= 0
  const before = lines.slice(0, at).filter(line => !isNumber(line) && marks.some(mark => line.includes(mark)))
  const row = [...before, lines[at]!].flatMap(line => [ANYTHING, line])
  const { href: _href, thing: _thing, shared: _shared, spot, ...kept } = el
  const isPlace = spot !== undefined && spot !== 'first'
  return { ...step, el: { ...kept, row: [...row, ANYTHING].join('\n'), ...(isPlace && { spot }) } }
}

/** A number or an address leads to what has a name of its own: that stands above all that can be done with it. */
const isLookup = (step: SkillStep, value: string) =>
  'el' in step &&
  (isSearch(step.el) ||
    value.includes('@') ||
    (numbersIn(value).length > 0 && (value.match(/\p{L}+/gu) ?? []).length < 2))

/** "Go to staff number" shows one row of many, and may leave no mark there. */
const POINTS = /\b(?:go|jump|skip|scroll) to\b|\bgehe? zu\b|\baller à|\bir a\b|\bvai a\b|\bga naar\b/i

/** Notes of each thing by which asked texts it may have been found, unless it says them. */
function traceFinders() {
  let asked: { name: string; trace: string; isLookup: boolean; isPointer: boolean }[] = []
  return (step: SkillStep, value: string): SkillStep => {
    const { peers, news, ...kept } = step
    if (kept.t === 'navigate') asked = []
    const finders = asked
    const name = askedName(kept)
    if (name && value && 'el' in kept) {
      const isPointer = POINTS.test(fieldName(kept.el))
      asked = [...asked, { name, trace: fingerprint(value), isLookup: isLookup(kept, value), isPointer }]
    }
    if (finders.length === 0 || !('el' in kept)) return kept
    const said = Object.values({ ...kept.el, group: '' }).join('\n')
    const lookups = finders.filter(each => each.isLookup).map(each => each.name)
    const isUnderTitle = lookups.length > 0 && kept.el.group !== undefined
    const names = finders.map(each => each.name)
    if (saysAsked(said, names) || !(peers || isUnderTitle || news !== undefined)) return kept
    const isPointedAt = finders.at(-1)!.isPointer && kept.el.row !== undefined
    // A title with the asked value says more.
    const isTitled = saysAsked(kept.el.group, names)
    return {
      ...kept,
      foundBy: Object.fromEntries(finders.map(each => [each.name, each.trace])),
      ...(news !== undefined && !isTitled && { news }),
      ...(lookups.length > 0 && { lookups }),
      ...(peers && {
        peers: { ...peers, names: peers.names.map(fingerprint), isMarked: peers.isMarked || isPointedAt },
      }),
    }
  }
}

/** What is kept of the steps that the user has reviewed, with the names of the values to ask for at each run. */
export function keptSteps(sent: readonly { step: unknown; askFor: unknown }[]): SkillStep[] {
  const withOwnName = nameOnce(sent)
  const withoutOwnThings = leaveOwnThings()
  const withFinders = traceFinders()
  const steps = sent.flatMap(({ step, askFor }) => {
    const kept = cleanStep(step, askFor)
    const recorded = isRecord(step) && !step.sensitive ? textOf(step.value, TYPED_LENGTH).trim() : ''
    return kept ? { ...withOwnName(kept), recorded } : []
  })
  const all = readAsked(steps)
  const asked: [name: string, value: string][] = []
  let before: AskedText | undefined
  return steps.map(({ recorded: value, ...cleaned }) => {
    const kept = withMentions(cleaned, all)
    const name = askedName(kept)
    if (name && value) asked.push([name, value])
    const long = asked
      .flatMap(each => [each, ...linesOfValue(each)])
      .filter(([, each]) => each.length >= MIN_LENGTH)
    const whole = long.reduce((step, [its, each]) => withoutValue(step, each, its), kept)
    const named = asked.reduce(
      (step, [its, each]) => withTexts(step, text => withoutParts(text, each, its)),
      whole,
    )
    const told = before ? asChoice(named, before) : named
    const isLine = 'el' in kept && kept.el.tag === 'input'
    before = name && value ? { name, value, keepsFocus: 'keepsFocus' in kept, isLine } : undefined
    if (told.t === 'type' && told.over !== undefined) told.over = fingerprint(told.over)
    if (Array.isArray(told.declines)) told.declines = told.declines.map(withoutCodes)
    if (told.leaves) told.leaves = told.leaves.map(answers => traceAnswers(answers, asked))
    if (told.endsAs !== undefined) told.endsAs = traceOf(told.endsAs, asked)
    if (told.says) told.says = told.says.map(text => traceOf(text, asked))
    return withFinders(withAskedLine(withNameOfRow(withoutOwnThings(told, value), asked), asked), value)
  })
}
