// biome-ignore-all lint/performance/useDomNodeTextContent: a page may have thousands of like elements
import { oneLine, withoutNumbers } from '../../ext/cleanText.ts'
import { withoutCount } from '../../ext/passingTexts.ts'
import { linkAddress, ownText } from './describe.ts'

/** What lies in an editor is the user's text, and names nothing else. */
export const NOT_WRITTEN = ':not([contenteditable]:not([contenteditable="false"]) *)'
export const LISTED = `:is(li, tr, article, [role="listitem"], [role="row"], [role="treeitem"])${NOT_WRITTEN}`
/** Not each field of a form, which some libraries call "form-item". */
const LISTED_CLASS = /(^|(?<!form)[-_])(card|item|product|result)$/i
export const HEADINGS = `:is(h1, h2, h3, h4, h5, h6, [role="heading"])${NOT_WRITTEN}`
/** Many a site has no headings for the things in a list. */
export const TITLES = `${HEADINGS}, :is(a, a *, :has(> a))[class*="title" i]`
const NO_FIELDS = ['hidden', 'checkbox', 'submit', 'button', 'image'].map(type => `[type="${type}"]`)
export const FIELDS = `input:not(${NO_FIELDS}), textarea, select`
const ACTIONS = [
  'button, :is([onclick], [role="menuitem"]):not([role="menu"] *)',
  ...['button', 'switch', 'checkbox'].map(role => `[role="${role}"]`),
  ...['submit', 'button', 'image'].map(type => `input[type="${type}"]`),
].join()

export const isListed = (part: Element) =>
  part.matches(LISTED) || [...part.classList].some(name => LISTED_CLASS.test(name))

/** How deep a row of a tree stands. Those without the mark for screen readers are indented. */
export const treeLevelOf = (part: Element): number =>
  Number.parseFloat(part.ariaLevel ?? (part as Partial<HTMLElement>).style?.paddingLeft ?? '') || 0

/**
 * Whether two parts are drawn alike, but for their state. In a table, a row of a single cell heads the others, and in a
 * tree one of a higher level.
 */
export function isAlike(one: Element, other: Element): boolean {
  if (one.localName !== other.localName || treeLevelOf(one) !== treeLevelOf(other)) return false
  if (one instanceof HTMLTableRowElement && other instanceof HTMLTableRowElement)
    return one.cells.length > 1 === other.cells.length > 1
  const classes = [...one.classList]
  const shared = classes.filter(name => other.classList.contains(name)).length
  return shared * 2 >= Math.max(classes.length, other.classList.length)
}

/** Whether a part is one of several like blocks, whatever buttons those have for now. */
export function hasPeers(part: Element): boolean {
  const all = [...(part.parentElement?.children ?? [])]
  const alike = all.filter(each => isAlike(each, part))
  const isList = part.className !== '' || alike.length === all.length
  return isList && alike.some(each => each !== part && oneLine(each.textContent) !== '')
}

export const isBox = (element: Element) => element.matches('input[type="checkbox"], input[type="radio"]')

export const isField = (element: Element) => element.matches(FIELDS) && !isBox(element)

export const isLink = (element: Element) => element.matches('a:not(.btn, .button, [role="button"])')

const letters = (text: string) => text.toLowerCase().replace(/[^\p{L}]/gu, '')

/** "Contact" leads to "/contact-us", but "Accept" to "/accept/ada". */
function isAddressSaid(link: Element): boolean {
  const [words, last] = [ownText(link), linkAddress(link).split('/').at(-1)!].map(letters) as [string, string]
  return words.includes(last) || last.includes(words)
}

/** What it does concerns what stands around it. */
export function isAction(element: Element): boolean {
  if (isBox(element)) return (element as HTMLInputElement).labels?.length === 0 && !element.ariaLabel
  if (element.closest(`${HEADINGS}, [role="tab"], [role="radio"]`)) return false
  if (!isLink(element)) return element.matches(`a, ${ACTIONS}`)
  // Most links say by themselves where they lead, but "#" says nothing, and "/accept?id=2" concerns a thing.
  return /^$|[?\d]/.test(linkAddress(element)) || !isAddressSaid(element)
}

/** Forms number what each row has: "items[2]". */
const markOf = (element: Element, mark: string) => withoutNumbers(element.getAttribute(mark) ?? '')

/** A slide show that goes round has some of its slides twice. */
export function withoutCopies(elements: Element[]): Element[] {
  const shown = elements.filter(each => !each.closest('[aria-hidden="true"]'))
  return shown.length > 0 ? shown : elements
}

/** All that a replay could take for this element once its id and its name are gone. */
export function likesOf(element: Element): Element[] {
  // The engine goes through the whole page for each control that is asked for its labels.
  const labels = new Map([...document.getElementsByTagName('label')].map(each => [each.control, each]))
  const wordsOf = (each: Element) => [
    each instanceof HTMLInputElement || each.matches('textarea, [contenteditable]')
      ? ownText(each)
      : withoutCount(oneLine(each.textContent)),
    oneLine(labels.get(each as HTMLElement)?.textContent ?? ''),
    ...['aria-label', 'placeholder', 'title'].map(name => each.getAttribute(name) ?? ''),
  ]
  const words = wordsOf(element)
  const isAlike = (each: Element) => {
    const its = wordsOf(each)
    if (its[0] !== words[0] || its[1] !== words[1]) return false
    if (words.some((word, at) => word !== '' && word === its[at])) return true
    return (
      ![...words, ...its].some(Boolean) &&
      ['type', 'role', 'name'].every(mark => markOf(each, mark) === markOf(element, mark))
    )
  }
  return withoutCopies([...document.getElementsByTagName(element.localName)]).filter(
    each => !each.contains(element) && isAlike(each),
  )
}
