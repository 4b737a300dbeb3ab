// biome-ignore-all lint/performance/useDomNodeTextContent: an element is known by what the user sees of it
import { oneLine } from '../../ext/cleanText.ts'
import { isWeekday } from '../../ext/passingTexts.ts'
import type { StepTarget } from '../../messages/skills.ts'
import { labelText } from './labelText.ts'

const PATH_LENGTH = 7
/** A recorded text has up to 300 characters. */
export const LINE_LENGTH = 99
/** With the path and its escapes, a selector has up to 300 characters. */
const DRAWING_LENGTH = 40

/** Long runs of digits are the mark of an id that is made anew for each load. */
const isLastingId = (id: string) => /^[A-Za-z][\w-]*$/.test(id) && !/\d{3}/.test(id)

/** A clock goes on for ever. */
export const withoutTimes = (text: string): string => text.replace(/\d+(?::\d\d)+/g, '')

/** Elements of a drawing render no text of their own. */
export const renderedText = (element: Element): string => (element as HTMLElement).innerText ?? ''

/** What an empty editor tells the user to write there can stand among its lines. */
const showsHint = (element: HTMLElement) =>
  [...element.querySelectorAll('[contenteditable="false"]')].some(
    part => getComputedStyle(part).pointerEvents === 'none',
  )

const LINES = 'p, div, h1, h2, h3, h4, h5, h6, ul, ol, li, blockquote, pre, table, hr'

const isOfLines = (element: Element) =>
  element.children.length > 0 && [...element.children].every(part => part.matches(LINES))

function linesWithin(part: Node): string[] {
  // The first line can be a bare text.
  if (!(part instanceof HTMLElement)) return /\S/.test(part.nodeValue ?? '') ? [part.nodeValue!] : []
  return isOfLines(part) ? [...part.childNodes].flatMap(linesWithin) : [renderedText(part).replace(/\n$/, '')]
}

/** Between lines that are elements the engine tells more line breaks than were typed. */
function editorText(element: HTMLElement): string {
  if (!isOfLines(element)) return renderedText(element).trim()
  const text = linesWithin(element).join('\n')
  // Above a signature there can be blank lines to write in.
  return /\S/.test(text) ? text : ''
}

/** What a field or an editor holds. */
export function heldText(element: HTMLElement): string {
  if (element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement) return element.value
  // Some editors keep an empty line open with a mark that has no width.
  return showsHint(element) ? '' : editorText(element).replaceAll('\uFEFF', '')
}

/** What a text loses that is written anew. Editors put in pictures without a source, for the caret. */
const FORMATS =
  'a, b, strong, i, em, u, s, code, img[src], h1, h2, h3, h4, h5, h6, ul, ol, blockquote, pre, table, hr'

/** How a text is formatted, but for an address that has become a link by itself. */
export const formatsIn = (element: Element): string[] =>
  [...element.querySelectorAll(FORMATS)]
    .filter(each => !(each instanceof HTMLAnchorElement && each.href.includes(oneLine(each.textContent))))
    .map(({ localName }) => localName)

export const isVisible = (element: Element): boolean =>
  element.getClientRects().length > 0 && getComputedStyle(element).visibility !== 'hidden'

/** An element among those of its tag beside it. */
export const ofSameTag = (element: Element): Element[] =>
  [...(element.parentElement?.children ?? [])].filter(({ localName }) => localName === element.localName)

export function ancestor(element: Element, levels: number): Element | undefined {
  let at: Element | null = element
  for (let level = levels; level > 0 && at; level--) at = at.parentElement
  return at ?? undefined
}

function placeOf(element: Element): string {
  const alike = ofSameTag(element)
  return (
    CSS.escape(element.localName) + (alike.length > 1 ? `:nth-of-type(${alike.indexOf(element) + 1})` : '')
  )
}

/**
 * A selector from the nearest lasting id down to the element, or else of its last levels. On a page of many like parts
 * that can lead to the first of them; an exact one has as many levels as lead to this element, each named by the caller.
 */
export function corvCssPath(element: Element, exactLevelOf?: (each: Element) => string): string {
  const parts: string[] = []
  const leadsElsewhere = (path: string) =>
    exactLevelOf !== undefined && document.querySelector(path) !== element
  for (let at: Element | null = element; at; at = at.parentElement) {
    if (parts.length >= PATH_LENGTH && !leadsElsewhere(parts.join(' > '))) break
    // The property of a form is its field of that name, if it has one.
    const id = at.getAttribute('id') ?? ''
    const fromId = [`#${CSS.escape(id)}`, ...parts].join(' > ')
    if (isLastingId(id) && !leadsElsewhere(fromId)) return fromId
    parts.unshift((exactLevelOf ?? placeOf)(at))
  }
  return parts.join(' > ')
}

/** What was typed into an element is not its name: it may be meant to be kept nowhere. */
export function ownText(element: Element): string {
  if (element instanceof HTMLInputElement)
    return element.type === 'submit' || element.type === 'button' ? oneLine(element.value) : ''
  if (element instanceof HTMLTextAreaElement || (element as HTMLElement).isContentEditable) return ''
  const text = oneLine(
    renderedText(element) || element.textContent || element.querySelector('img')?.alt || '',
  )
  // Many an empty control is kept open by a letter without a width.
  return /[^\s\p{Cf}]/u.test(text) ? text : ''
}

/** Each after a space. */
const wordsOf = (text: string) =>
  ` ${text
    .toLowerCase()
    .replace(/[^\p{L}\d]+/gu, ' ')
    .trim()}`

/** Whether a text begins so. The last word may be only begun, but "A-1041" is not "A-104". */
export function beginsWith(text: string, begin: string): boolean {
  const words = wordsOf(begin)
  const its = `${wordsOf(text)} `
  const isBegin = words !== ' ' && its.startsWith(words)
  return isBegin && !/^\d{2}/.test(its.slice(words.length - 1))
}

/** The texts of a part of the page, as its markup divides them. Some stand only in the row under the pointer. */
export function linesOf(
  part: Element,
  isLeftOut: (element: Element) => boolean = () => false,
  length = LINE_LENGTH,
): string[] {
  const texts = document.createTreeWalker(part, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT, node => {
    if (node instanceof Text) return NodeFilter.FILTER_ACCEPT
    return isLeftOut(node as Element) ? NodeFilter.FILTER_REJECT : NodeFilter.FILTER_SKIP
  })
  const lines: string[] = []
  while (texts.nextNode()) {
    let before = texts.currentNode.previousSibling
    while (before instanceof Comment) before = before.previousSibling
    // Scripts write "Room " and "12" one after the other.
    const begun = before instanceof Text ? lines.pop() : ''
    lines.push(begun + (texts.currentNode as Text).data)
  }
  return lines.map(line => oneLine(line).slice(0, length)).filter(Boolean)
}

/** "Inbox" without the number in its badge. */
export const withoutBadge = (element: Element): string =>
  linesOf(element)
    .filter(line => !/^\d{1,3}\+?$/.test(line))
    .join(' ')

/** A number in an element of its own is a badge, unless it is that of a day, or tells a control from others. */
function lastingText(element: Element): string {
  const own = ownText(element)
  const text = own && withoutBadge(element)
  const isBadged = text !== '' && text !== linesOf(element).join(' ') && !isWeekday(text)
  const others = isBadged ? [...document.getElementsByTagName(element.localName)] : []
  const isOwn = isBadged && others.every(each => each === element || withoutBadge(each) !== text)
  return isOwn ? text : own
}

/** An icon without any words is told from others by its drawing. */
function drawingMark(element: Element): string {
  const names = [...(element.querySelector('[class]')?.classList ?? [])]
  const classes = names.length > 0 ? `:has(${names.map(name => `.${CSS.escape(name)}`).join('')})` : ''
  // Many sites give each icon the same classes, and some the same frame.
  const lines = [...element.querySelectorAll('path')].map(each => each.getAttribute('d') ?? '')
  const [drawn = ''] = lines.sort((one, other) => other.length - one.length)
  const file = element.querySelector('img')?.getAttribute('src')?.split('/').at(-1) ?? ''
  const startsWith = drawn && `:has([d^="${CSS.escape(drawn.slice(0, DRAWING_LENGTH))}"])`
  return classes + startsWith + (file && `:has([src$="${CSS.escape(file.slice(-DRAWING_LENGTH))}"])`)
}

/** Of icons that are drawn alike, only the place tells which it was, as long as none comes or goes. */
function iconMark(element: Element): string {
  // What stands in a field or an editor is no drawing.
  if (element.matches('input, textarea, select') || (element as HTMLElement).isContentEditable) return ''
  const mark = drawingMark(element)
  const alike = ofSameTag(element)
  const isOnly = alike.every(each => each === element || drawingMark(each) !== mark)
  return isOnly ? mark : `${mark}:nth-last-of-type(${alike.length - alike.indexOf(element)})`
}

/** The address that tells a link from others. */
export function linkAddress(element: Element): string {
  const written = element.getAttribute('href') ?? ''
  // A drawing has links of another kind.
  const isLink = element instanceof HTMLAnchorElement && written !== ''
  if (!isLink || /^(?:#|javascript:(?:void|;|$))/.test(written)) return ''
  const { origin, pathname, search, hash, href } = element
  return (origin === location.origin ? pathname + search + hash : href).slice(0, 300)
}

/** What names a list that is no field: it says what is chosen there itself. */
export function listLabel(element: Element): Element | undefined {
  if (!element.matches('[role="combobox"], [aria-haspopup="listbox"]')) return undefined
  const ids = element.getAttribute('aria-labelledby')?.split(/\s+/) ?? []
  return ids.flatMap(id => document.getElementById(id) ?? []).find(each => !element.contains(each))
}

export function corvDescribe(element: Element): StepTarget {
  const attribute = (name: string) => element.getAttribute(name) ?? ''
  const label = (element as HTMLInputElement).labels?.[0] ?? listLabel(element)
  const fields = {
    css: corvCssPath(element),
    id: attribute('id'),
    name: attribute('name'),
    type: attribute('type'),
    role: attribute('role'),
    aria: attribute('aria-label').slice(0, 120),
    ph: attribute('placeholder').slice(0, 120),
    title: attribute('title').slice(0, 120),
    text: lastingText(element).slice(0, 100),
    href: linkAddress(element),
    label: label ? oneLine(labelText(label, element)).slice(0, 100) : '',
  }
  if (!(fields.aria || fields.title || fields.text || fields.label)) fields.css += iconMark(element)
  const known = Object.entries(fields).filter(([, value]) => value !== '')
  return { tag: element.tagName.toLowerCase(), ...Object.fromEntries(known) }
}
