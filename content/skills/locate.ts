import { oneLine, withoutNumbers } from '../../ext/cleanText.ts'
import { isMonth, isWeekday, withoutCount } from '../../ext/passingTexts.ts'
import type { StepTarget } from '../../messages/skills.ts'
import {
  beginsWith,
  corvDescribe,
  isVisible,
  linesOf,
  linkAddress,
  listLabel,
  ownText,
  renderedText,
  withoutBadge,
} from '../pageElements/describe.ts'
import { labelText } from '../pageElements/labelText.ts'
import { isUnmarkedRow, looksLike, unmarkedRows } from './lists.ts'
import { inOwnRow, isNewestLink, isSameThing, NEWEST } from './rows.ts'

/** What an element is known by, apart from its place and its words. */
const MARKS = ['tag', 'type', 'role', 'name', 'aria', 'ph', 'title'] as const

const normalised = (text: string) => oneLine(text).toLowerCase()

function all(selector: string): Element[] {
  try {
    return [...document.querySelectorAll(selector)]
  } catch {
    return []
  }
}

const withAttribute = (name: string, value: string | undefined, tag = '') =>
  value ? all(`${CSS.escape(tag)}[${name}="${CSS.escape(value)}" i]`) : []

function orElse(found: Element[], ...others: (() => Element[])[]): Element[] {
  const [next, ...more] = others
  return found.length > 0 || !next ? found : orElse(next(), ...more)
}

/** Older recordings have the options of a list in its label. */
const namesOf = (control: Element, label: Element) =>
  [labelText(label, control), renderedText(label)].map(normalised)

function labelsOf(element: Element): string[] {
  const [label] = (element as HTMLInputElement).labels ?? []
  if (label) return namesOf(element, label)
  const its = listLabel(element)
  // Older recordings have none for such a list.
  return its ? [...namesOf(element, its), ''] : ['']
}

type Choice = (element: Element) => boolean

function byLabel({ label }: StepTarget, isWanted: Choice): Element[] {
  if (!label) return []
  return [...document.querySelectorAll('label')].flatMap(each => {
    const { control } = each
    return control && namesOf(control, each).includes(normalised(label)) && isWanted(control) ? [control] : []
  })
}

/** A recorded text has up to 100 characters. */
const isCut = (text: string) => text.length >= 99

/** "Name" is the same in "Name *", and "Save" in "Save…", but "Pay" is another thing than "Pay later". */
const goesOnFrom = (now: string, before: string) =>
  now.startsWith(before) && (isCut(before) || /^[\s*:.…!›→]*$/u.test(now.slice(before.length)))

/** Around an item that a script makes clickable stands a list, whose text begins with the item's. */
function sameKind({ tag, role }: StepTarget): Element[] {
  if (role) return withAttribute('role', role)
  const isControl = /^(?:a|button|summary|label|option|input|select|textarea|.+-.*)$/.test(tag)
  const its = CSS.escape(tag)
  if (isControl) return all(its)
  return [...all(`${its}[onclick]`), ...all(`${unmarkedRows(its)}:not([onclick])`).filter(isUnmarkedRow)]
}

function byText(target: StepTarget, isWanted: Choice): Element[] {
  const { text } = target
  if (!text) return []
  const wanted = normalised(text)
  const textOf = (element: Element) =>
    normalised(ownText(element) || String((element as HTMLInputElement).value ?? ''))
  const alike = sameKind(target).filter(isWanted)
  const texts = new Map(alike.map(each => [each, textOf(each)]))
  const those = (isMeant: (text: string, element: Element) => boolean) =>
    [...texts].filter(([each, its]) => isMeant(its, each)).map(([each]) => each)
  const counted = () => {
    const found = those(its => withoutCount(its) === withoutCount(wanted))
    // "Donate €10" beside "Donate €50" is known by its amount.
    const isOneText = new Set(found.map(each => texts.get(each))).size < 2
    return target.row || isOneText ? found : []
  }
  return orElse(
    those(its => its === wanted),
    () => those((_its, each) => normalised(withoutBadge(each)) === wanted),
    () => those(its => goesOnFrom(its, wanted)),
    counted,
  )
}

const isOrGoesOn = (now = '', before = '') =>
  before === '' ? now === '' : goesOnFrom(normalised(now), normalised(before))

function isSame(now: string, before: string): boolean {
  const [its, wanted] = [now, before].map(text => withoutCount(normalised(text))) as [string, string]
  return goesOnFrom(its, wanted)
}

const isFieldOf = (tag: string, type: string) =>
  /^(?:select|textarea)$/.test(tag) || (tag === 'input' && !/^(?:checkbox|radio|submit|button)$/.test(type))

/** What names somebody, but no example of what could be typed. */
function namesIn(text: string): string[] {
  const told = /^e\.g\./i.test(text) ? '' : text.replace(/["“„].*?["”“]/g, '')
  const names = told.match(/(?<=\s)\p{Lu}\p{L}+/gu) ?? []
  return names.filter(name => !(isMonth(name) || isWeekday(name)))
}

/** "Message Anna" is not "Message Carla", but a field can be called something else by now. */
function isForAnother(now: string | null | undefined, before: string): boolean {
  const its = namesIn(now ?? '')
  const wanted = namesIn(before)
  return wanted.some(name => !its.includes(name)) && its.some(name => !wanted.includes(name))
}

/** Some sites number their fields in order: with one more on top, the id is another's. */
const keepsMark = (element: Element, { id = '', name = '' }: StepTarget) =>
  [element.id === id && id, element.getAttribute('name') === name && name].some(
    mark => mark && !/\d/.test(mark),
  )

/** A link to the same address is the same one as long as it begins with the same text: "Inbox" and what is in it. */
function isSameLink(element: Element, { href, text = '' }: StepTarget): boolean {
  if (href === undefined || linkAddress(element) !== href) return false
  const [first = ''] = linesOf(element)
  // Rendered, a badge runs on from the word before it.
  return first === '' ? text === '' : normalised(text).startsWith(normalised(first))
}

/** Another thing has another name, which leads to a page of the same kind. */
const isNameOfAsked = (element: Element, { page }: StepTarget) =>
  page !== undefined && withoutNumbers(linkAddress(element)) === page

/** "Cart, 2 items" */
const withoutAmount = (name: string) => name.replace(/\d+ (?=\p{Ll})/gu, '')

/** What it does is told by its words. A site can keep an id for a button that now does something else. */
function doesTheSame(element: Element, target: StepTarget): boolean {
  const { tag, type = '', aria = '', ph = '', label = '', text = '', looks } = target
  if (looks !== undefined && !looksLike(element, looks)) return false
  const isField = isFieldOf(tag, type)
  const nowCalled = element.getAttribute('aria-label')
  if (isField) {
    const its = (element as HTMLInputElement).labels?.[0]
    const isOthers =
      isForAnother(element.getAttribute('placeholder'), ph) ||
      isForAnother(nowCalled, aria) ||
      isForAnother(its && labelText(its, element), label)
    if (isOthers) return false
  }
  if ((isField && keepsMark(element, target)) || isSameLink(element, target)) return true
  if (isNameOfAsked(element, target)) return true
  const labels = labelsOf(element)
  const isLabelled = isField || type === 'checkbox' || type === 'radio'
  const before = isLabelled ? label : text
  const now = isLabelled ? labels : [ownText(element), withoutBadge(element)]
  return (
    (before === '' || (isField && labels[0] === '') || now.some(each => isSame(each, before))) &&
    (aria === '' || !nowCalled || isSame(withoutAmount(nowCalled), withoutAmount(aria)))
  )
}

/** The options of a list come and go. */
function isWordedAlike(element: Element, { tag, label, text }: StepTarget): boolean {
  return (
    labelsOf(element).some(name => isOrGoesOn(name, label)) &&
    (tag === 'select' || isOrGoesOn(ownText(element), text))
  )
}

/** In the page and in its row, which can have moved with its cells in their order. */
function placesOf({ css = '', up = '' }: StepTarget): Set<Element> {
  const levels = Math.max(0, Number(up))
  const inRow = css.split(' > ').slice(-levels).join(' > ')
  return new Set([css, inRow].flatMap(all))
}

/** Something else may stand there now. */
function byPlace(target: StepTarget): Element[] {
  const markOf = (its: StepTarget, mark: (typeof MARKS)[number]) =>
    target.row ? withoutNumbers(its[mark] ?? '') : its[mark]
  return inOwnRow([...placesOf(target)], target).filter(element => {
    const now = corvDescribe(element)
    const isAlike = MARKS.every(mark => markOf(now, mark) === markOf(target, mark))
    return isAlike && (isNameOfAsked(element, target) || isWordedAlike(element, target))
  })
}

/** Nothing marks some rows, and whoever is asked for today has no known place. */
const byWords = ({ css, tag, text }: StepTarget) =>
  css || !text
    ? []
    : all(unmarkedRows(CSS.escape(tag))).filter(each => normalised(ownText(each)) === normalised(text))

const byAddress = (target: StepTarget) =>
  target.href ? all('a').filter(each => isSameLink(each, target)) : []

/** From what a site keeps longest to what any change of its layout breaks. */
const TRIES: ((target: StepTarget, isWanted: Choice) => Element[])[] = [
  byAddress,
  ({ id }) => withAttribute('id', id),
  ({ name, tag }) => withAttribute('name', name, tag),
  ({ aria, tag }) => orElse(withAttribute('aria-label', aria, tag), () => withAttribute('aria-label', aria)),
  ({ ph }) => withAttribute('placeholder', ph),
  byLabel,
  byText,
  ({ title }) => withAttribute('title', title),
  byPlace,
  byWords,
]

/** Of several that say the same, only the old place tells which one it was, unless all lead to the same address. */
function likeliest(matches: Element[], target: StepTarget): Element | undefined {
  if (matches.length < 2) return matches[0]
  const alike = matches.filter(each => isWordedAlike(each, target))
  const inPlace = alike.length > 1 ? [...placesOf(target)].filter(each => alike.includes(each)) : alike
  if (inPlace.length === 1) return inPlace[0]
  const [address, another] = new Set(alike.map(linkAddress))
  return address && another === undefined ? alike[0] : undefined
}

/** What a suggestion says, each of its parts on a line. Letters that are only marked are none. */
function partsOf(suggestion: Element): string {
  const texts = document.createTreeWalker(suggestion, NodeFilter.SHOW_TEXT)
  let said = ''
  for (let last: Node | null = null; texts.nextNode(); last = texts.currentNode) {
    const { parentElement: part, data } = texts.currentNode as Text
    const isPart = !part!.closest(':not(b, strong, em, mark)')!.contains(last)
    said += (isPart ? '\n' : '') + data.replace(/\s+/g, ' ')
  }
  return said
    .replace(/\s*\n\s*/g, '\n')
    .trim()
    .toLowerCase()
}

/** Whether a suggestion begins with a whole name, which ends there as it did in the recorded one. */
function isNamed(suggestion: Element, chosenFor: string): boolean {
  const [, name = '', sign = ''] = /^(.*?) ?([^\s\p{L}\d]?) $/u.exec(chosenFor.toLowerCase()) ?? []
  const said = partsOf(suggestion)
  const rest = said.slice(name.length)
  const isBegin = name !== '' && said.replaceAll('\n', ' ').startsWith(name)
  // "Maar-Lund" is one name.
  const isWhole = !/^[-‐‑]?[\p{L}\d]/u.test(rest)
  return isBegin && isWhole && (sign ? rest.trimStart().startsWith(sign) : /^(?:\n|$)/.test(rest))
}

/** The only suggestion that can be meant by a text. "Create" and "Remove" stand before a name. */
function byChoice(target: StepTarget, isWanted: Choice): Element | undefined {
  const { chosenFor = '' } = target
  const isMeant = (each: Element) =>
    chosenFor.endsWith(' ') ? isNamed(each, chosenFor) : beginsWith(ownText(each), chosenFor)
  const found = sameKind(target).filter(each => isWanted(each) && isMeant(each))
  return found.length === 1 ? found[0] : undefined
}

/** With `isWanted` also one that is not in sight. */
export function findTarget(target: StepTarget, isWanted: Choice = isVisible): Element | undefined {
  if (target.spot === NEWEST) return byAddress(target).find(each => isWanted(each) && isNewestLink(each))
  for (const matching of TRIES) {
    const matches = matching(target, isWanted).filter(each => isWanted(each) && doesTheSame(each, target))
    const same = matching === byAddress ? matches.find(each => isSameThing(each, target)) : undefined
    const element = same ?? likeliest(inOwnRow(matches, target), target)
    if (element) return element
  }
  return byChoice(target, isWanted)
}
