import type { StepTarget } from '../../messages/skills.ts'
import { labelText } from '../labelText.ts'
import { corvDescribe, isVisible, oneLine, ownText, renderedText } from './describe.ts'
import { inOwnRow } from './rows.ts'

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
  value ? all(`${CSS.escape(tag)}[${name}="${CSS.escape(value)}"]`) : []

const orElse = (found: Element[], others: () => Element[]) => (found.length > 0 ? found : others())

/** Older recordings have the options of a list in its label. */
const namesOf = (control: Element, label: Element) =>
  [labelText(label, control), renderedText(label)].map(normalised)

function byLabel({ label }: StepTarget): Element[] {
  if (!label) return []
  return [...document.querySelectorAll('label')].flatMap(each => {
    const { control } = each
    return control && namesOf(control, each).includes(normalised(label)) && isVisible(control)
      ? [control]
      : []
  })
}

function byText({ tag, role, text }: StepTarget): Element[] {
  if (!text) return []
  const wanted = normalised(text)
  const textOf = (element: Element) =>
    normalised(renderedText(element) || String((element as HTMLInputElement).value ?? ''))
  const alike = all(CSS.escape(tag) + (role ? `, [role="${CSS.escape(role)}"]` : ''))
  const beginning = alike.filter(each => isVisible(each) && textOf(each).startsWith(wanted))
  return orElse(
    beginning.filter(each => textOf(each) === wanted),
    () => beginning,
  )
}

const isOrGoesOn = (now = '', before = '') =>
  before === '' ? now === '' : normalised(now).startsWith(normalised(before))

/** The options of a list come and go. */
function isWordedAlike(element: Element, { tag, label, text }: StepTarget): boolean {
  const [its] = (element as HTMLInputElement).labels ?? []
  const names = its ? namesOf(element, its) : ['']
  return (
    names.some(name => isOrGoesOn(name, label)) && (tag === 'select' || isOrGoesOn(ownText(element), text))
  )
}

/** In the page and in its row, which can have moved with its cells in their order. */
const placesOf = ({ css = '', up = '' }: StepTarget) =>
  new Set([css, css.split(' > ').slice(-Number(up)).join(' > ')].flatMap(all))

/** Something else may stand there now. */
function byPlace(target: StepTarget): Element[] {
  return inOwnRow([...placesOf(target)], target).filter(element => {
    const now = corvDescribe(element)
    const isAlike = MARKS.every(mark => now[mark] === target[mark])
    return isAlike && isWordedAlike(element, target)
  })
}

/** From what a site keeps longest to what any change of its layout breaks. */
const TRIES: ((target: StepTarget) => Element[])[] = [
  ({ id }) => withAttribute('id', id),
  ({ name, tag }) => withAttribute('name', name, tag),
  ({ aria, tag }) => orElse(withAttribute('aria-label', aria, tag), () => withAttribute('aria-label', aria)),
  ({ ph }) => withAttribute('placeholder', ph),
  byLabel,
  byText,
  ({ title }) => withAttribute('title', title),
  byPlace,
]

/** Radio buttons share a name, and rows a button's text. Each of them does something else. */
function likeliest(matches: Element[], target: StepTarget): Element | undefined {
  if (matches.length < 2) return matches[0]
  const candidates = matches.filter(each => isWordedAlike(each, target))
  return [...placesOf(target)].find(each => candidates.includes(each)) ?? candidates[0]
}

export function findTarget(target: StepTarget): Element | undefined {
  for (const matching of TRIES) {
    const element = likeliest(inOwnRow(matching(target), target), target)
    if (element && isVisible(element)) return element
  }
  return undefined
}
