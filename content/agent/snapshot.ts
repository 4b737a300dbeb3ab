// biome-ignore-all lint/performance/useDomNodeTextContent: the model is to read what the user sees
import { PAGE_TEXT_LIMIT, type PageReader, type PageSnapshot } from '../../messages/agent.ts'
import { isSecretField, SECRET_MARK } from '../../messages/tabs/passwordFields.ts'
import { labelText } from '../pageElements/labelText.ts'
import { originOf, shownArticle } from '../visibleText.ts'

const ELEMENT_LIMIT = 250
/** A program that connects anew for each of its tasks is another reader every time. */
const READER_LIMIT = 20
const NUMBER = 'data-corv-id'

const ROLES = [
  'button',
  'link',
  'checkbox',
  'radio',
  'tab',
  'menuitem',
  'option',
  'switch',
  'combobox',
  'textbox',
]
const CANDIDATES = [
  'a[href], button, input:not([type="hidden" i]), textarea, select, summary',
  ...ROLES.map(role => `[role="${role}"]`),
  '[contenteditable=""], [contenteditable="true"], [onclick]',
].join()

/** The value of a box and the run of a list's options do not tell it from the next one. */
const NAMED_BY_LABEL = new Set(['checkbox', 'radio', 'select-one', 'select-multiple'])

/** Whatever kind of element it is, these may be there. */
type Control = HTMLElement &
  Partial<Pick<HTMLInputElement, 'value' | 'type' | 'checked' | 'disabled' | 'labels'>>

const names = globalThis as { corvellaReadings?: Map<PageReader, HTMLElement[]> }
/** What each has numbered, the latest last. It outlives this script, which comes anew with every call. */
names.corvellaReadings ??= new Map()
const readings = names.corvellaReadings

/** Not by the attribute: another reader can have moved it on, and a page that copies an element copies it too. */
export function numbered(reader: PageReader, id: number): HTMLElement | undefined {
  const element = readings.get(reader)?.[id - 1]
  return element?.isConnected ? element : undefined
}

function labelOf(element: Control): string {
  const value = String(element.value ?? '')
  const isSecret = isSecretField(element)
  // From now on the page's "show password" does not give it away, whoever filled it.
  if (isSecret && value) element.setAttribute(SECRET_MARK, '')
  const content = [element.innerText, isSecret ? value && '(filled)' : value]
  const hints = ['placeholder', 'data-placeholder', 'aria-placeholder', 'title', 'alt'].map(name =>
    element.getAttribute(name),
  )
  const labels = [...(element.ariaLabelledByElements ?? []), ...(element.labels ?? [])].map(label =>
    labelText(label, element),
  )
  const sources = NAMED_BY_LABEL.has(element.type ?? '')
    ? [...labels, ...hints, ...content]
    : [...content, ...hints, ...labels]
  // An empty editor holds an empty line.
  const label = [element.getAttribute('aria-label'), ...sources].find(text => /\S/.test(text ?? ''))
  const oneLine = (label ?? '').replace(/\s+/g, ' ').trim()
  return oneLine.length > 80 ? `${oneLine.slice(0, 77)}...` : oneLine
}

function lineOf(element: Control, id: number, box: DOMRect): string {
  const tag = element.tagName.toLowerCase()
  const label = labelOf(element)
  const role = element.getAttribute('role')
  const placeholder = tag === 'input' && element.getAttribute('placeholder')
  const top = originOf(element).y + box.top
  const href = tag === 'a' && element.getAttribute('href')
  const parts = [
    `[${id}] ${tag}${tag === 'input' ? `(${element.type})` : ''}`,
    role && `role=${role}`,
    label && `"${label}"`,
    placeholder && placeholder !== label && `placeholder="${placeholder.slice(0, 40)}"`,
    href && !href.startsWith('javascript') && `-> ${href.slice(0, 100)}`,
    element.checked === true && '[checked]',
    (top + box.height <= 0 || top >= innerHeight) && '(offscreen)',
  ]
  // An attribute with a line break must not pass for another element's line.
  return parts
    .filter(Boolean)
    .join(' ')
    .replace(/[\r\n]+/g, ' ')
}

function numberElements(reader: PageReader): string[] {
  const parts = [document, shownArticle()].filter(part => part !== undefined)
  const select = (selector: string) => parts.flatMap(part => [...part.querySelectorAll<Control>(selector)])
  for (const element of select(`[${NUMBER}]`)) element.removeAttribute(NUMBER)
  const found: [Control, DOMRect][] = []
  for (const element of select(CANDIDATES)) {
    const box = element.getBoundingClientRect()
    if (box.width < 2 || box.height < 2 || element.disabled === true) continue
    if (getComputedStyle(element).visibility === 'hidden') continue
    if (found.push([element, box]) === ELEMENT_LIMIT) break
  }
  const lines = found.map(([element, box], index) => lineOf(element, index + 1, box))
  // After all reading: each change could make the engine lay the page out again.
  for (const [index, [element]] of found.entries()) element.setAttribute(NUMBER, String(index + 1))
  readings.delete(reader)
  readings.set(
    reader,
    found.map(([element]) => element),
  )
  const [oldest] = readings.keys()
  if (readings.size > READER_LIMIT) readings.delete(oldest!)
  return lines
}

/** Numbers the elements that can be worked, and reads the page. The value of a password field is never in it. */
export function snapshot(reader: PageReader): PageSnapshot {
  const items = numberElements(reader)
  const shown = [document.body, shownArticle()].map(part => part?.innerText).filter(Boolean)
  const text = shown.join('\n\n').replace(/\n{3,}/g, '\n\n')
  const range = Math.max(0, document.documentElement.scrollHeight - innerHeight)
  return {
    text: text.slice(0, PAGE_TEXT_LIMIT),
    truncated: text.length > PAGE_TEXT_LIMIT,
    items,
    scrollInfo: `scrolled ${Math.round(scrollY)}px of ${range}px`,
  }
}
