import { VIEWER_CONTROLS } from '../../../messages/viewers.ts'
import { fold } from './fold.ts'

/** Draws a text that is in no node of the document. */
export type Field = HTMLInputElement | HTMLTextAreaElement | HTMLOptionElement | HTMLOptGroupElement

/** A stretch of a text node, or of what a field holds. */
export interface Piece {
  node: Text | Field
  from: number
  to: number
}

/** One piece for each node that the match runs through: a range can't reach from one web component into another. */
export type Match = readonly [Piece, ...Piece[]]

type FrameElement = HTMLIFrameElement | HTMLFrameElement | HTMLObjectElement

/** Where a frame stands among the matches of the document that holds it. */
export interface FramePlace {
  /** Its number among the document's frames, which it knows too. */
  number: number
  /** How many matches come before it. */
  before: number
  isAboveScreen: boolean
}

/** Texts that read as one: inline elements go on with a line, blocks and line breaks end it. */
interface Line {
  nodes: (Text | Field)[]
  keepsSpace: boolean
}

const MAX_MATCHES = 10_000
/** What these hold is not shown. */
const SKIPPED = new Set(
  'script style noscript template iframe frame object canvas video audio meter progress title desc defs'.split(
    ' ',
  ),
)
const WITH_TEXT = new Set('textarea text search url tel email number button submit reset'.split(' '))

export function textOf(node: Text | Field): string {
  if (node instanceof Text) return node.data
  return 'label' in node ? node.label : node.value || node.placeholder
}

const isField = (element: Element): element is Exclude<Field, HTMLOptGroupElement> =>
  [HTMLInputElement, HTMLTextAreaElement, HTMLOptionElement].some(kind => element instanceof kind)

const isDropDown = (element: Element) =>
  element instanceof HTMLSelectElement && !element.multiple && element.size <= 1

/** As they are drawn, and not as they are written. */
function childrenOf(element: Element): Iterable<Node> {
  const assigned = element instanceof HTMLSlotElement ? element.assignedNodes() : []
  return assigned.length > 0 ? assigned : (element.shadowRoot ?? element).childNodes
}

const isFrame = (element: Element): element is FrameElement => 'contentWindow' in element

export const numberIn = (holder: Window, frame: Window | null): number =>
  Array.prototype.indexOf.call(holder, frame)

/** Frames stand between the lines. */
function linesOf(root: Element): (Line | FrameElement)[] {
  const lines: (Line | FrameElement)[] = []
  let line: Line | undefined
  /** What is written above the parts of one word. */
  let reading: Line | undefined

  function add(node: Text | Field, keepsSpace: boolean): void {
    if (!line) {
      line = { nodes: [], keepsSpace }
      lines.push(line)
    }
    line.nodes.push(node)
    line.keepsSpace &&= keepsSpace
  }

  function visit(element: Element): void {
    if (SKIPPED.has(element.localName) || isDropDown(element)) {
      line = undefined
      if (isFrame(element)) lines.push(element)
      return
    }
    const style = getComputedStyle(element)
    const { display, visibility, whiteSpaceCollapse, contentVisibility } = style
    const isShut = contentVisibility === 'hidden' && element.getAttribute('hidden') !== 'until-found'
    const isOutside = element.hasAttribute('inert') || element.hasAttribute(VIEWER_CONTROLS)
    if (display === 'none' || isShut || isOutside) return
    const endsLine =
      isField(element) || element.matches('br, img') || !/^(inline|contents|ruby)$/.test(display)
    // Some sites draw the dots of a password over an ordinary text.
    const isVisible = visibility === 'visible' && style.getPropertyValue('-webkit-text-security') === 'none'
    const isReading = display === 'ruby-text'
    const before = line
    if (display === 'ruby') reading = undefined
    if (endsLine) line = isReading ? reading : undefined
    if (isField(element)) {
      if (isVisible && (element instanceof HTMLOptionElement || WITH_TEXT.has(element.type)))
        add(element, true)
    } else {
      if (element instanceof HTMLOptGroupElement) {
        add(element, true)
        line = undefined
      }
      for (const child of childrenOf(element)) {
        if (child instanceof Element) visit(child)
        else if (child instanceof Text && isVisible) add(child, whiteSpaceCollapse === 'preserve')
      }
    }
    if (isReading) reading = line
    // The words go on under their reading.
    if (endsLine) line = isReading ? before : undefined
  }

  visit(root)
  return lines
}

/** Gives the pieces of stretches of a line, which must be asked for from left to right. */
function cutter({ nodes }: Line): (from: number, to: number) => Piece[] {
  let first = 0
  let firstStart = 0
  return (from, to) => {
    const pieces: Piece[] = []
    for (let index = first, start = firstStart; index < nodes.length && start < to; index++) {
      const node = nodes[index]!
      const end = start + textOf(node).length
      if (end <= from) [first, firstStart] = [index + 1, end]
      else pieces.push({ node, from: Math.max(from, start) - start, to: Math.min(to, end) - start })
      start = end
    }
    return pieces
  }
}

/** A modal dialog keeps the rest of the page out of reach. */
const reachable = () => [...document.querySelectorAll('dialog:modal')].at(-1) ?? document.documentElement

/** All places in the document that show a text, or would once they are opened, and its frames. */
export function findMatches(wanted: string): { matches: Match[]; frames: FramePlace[] } {
  const needle = fold(wanted, true).text
  const matches: Match[] = []
  const frames: FramePlace[] = []
  // A frame that its page does not show knows of that only by its size.
  const isUnseen = window !== top && (innerWidth === 0 || innerHeight === 0)
  const root = reachable()
  if (needle === '' || isUnseen || !root) return { matches, frames }
  for (const line of linesOf(root)) {
    if (line instanceof Element) {
      frames.push({
        number: numberIn(window, line.contentWindow),
        before: matches.length,
        isAboveScreen: line.getBoundingClientRect().bottom <= 0,
      })
      continue
    }
    const { text: whole, placeOf } = fold(line.nodes.map(textOf).join(''), line.keepsSpace)
    // White space at the ends of a line is not drawn.
    const text = line.keepsSpace ? whole : whole.trimEnd()
    const start = line.keepsSpace ? 0 : text.length - text.trimStart().length
    const cut = cutter(line)
    for (let at = text.indexOf(needle, start); at >= 0; at = text.indexOf(needle, at + needle.length)) {
      const [first, ...rest] = cut(placeOf(at), placeOf(at + needle.length, true))
      if (first && matches.push([first, ...rest]) === MAX_MATCHES) return { matches, frames }
    }
  }
  return { matches, frames }
}
