import { fold } from './fold.ts'

/** Draws a text that is in no node of the document. */
export type Field = HTMLInputElement | HTMLTextAreaElement | HTMLOptionElement

/** A stretch of a text node, or of what a field holds. */
export interface Piece {
  node: Text | Field
  from: number
  to: number
}

/** One piece for each node that the match runs through: a range can't reach from one web component into another. */
export type Match = readonly [Piece, ...Piece[]]

/** Texts that read as one: inline elements go on with a line, blocks and line breaks end it. */
interface Line {
  nodes: (Text | Field)[]
  keepsSpace: boolean
}

const MAX_MATCHES = 10_000
/** What these hold is not shown. */
const SKIPPED = new Set(
  'script style noscript template iframe object canvas video audio meter progress title desc defs'.split(' '),
)
const WITH_TEXT = new Set('textarea text search url tel email number button submit reset'.split(' '))

function textOf(node: Text | Field): string {
  if (node instanceof Text) return node.data
  return node instanceof HTMLOptionElement ? node.label : node.value || node.placeholder
}

const isField = (element: Element): element is Field =>
  [HTMLInputElement, HTMLTextAreaElement, HTMLOptionElement].some(kind => element instanceof kind)

const isDropDown = (element: Element) =>
  element instanceof HTMLSelectElement && !element.multiple && element.size <= 1

/** As they are drawn, and not as they are written. */
function childrenOf(element: Element): Iterable<Node> {
  const assigned = element instanceof HTMLSlotElement ? element.assignedNodes() : []
  return assigned.length > 0 ? assigned : (element.shadowRoot ?? element).childNodes
}

function linesOf(root: Element): Line[] {
  const lines: Line[] = []
  let line: Line | undefined

  function add(node: Text | Field, keepsSpace: boolean): void {
    if (!line) {
      line = { nodes: [], keepsSpace }
      lines.push(line)
    }
    line.nodes.push(node)
    line.keepsSpace &&= keepsSpace
  }

  function visit(element: Element): void {
    if (SKIPPED.has(element.localName) || isDropDown(element) || element.hasAttribute('inert')) return
    const { display, visibility, whiteSpaceCollapse, contentVisibility } = getComputedStyle(element)
    const isShut = contentVisibility === 'hidden' && element.getAttribute('hidden') !== 'until-found'
    if (display === 'none' || isShut) return
    const endsLine =
      isField(element) || element.matches('br, img') || !/^(inline|contents|ruby)$/.test(display)
    const isVisible = visibility === 'visible'
    const before = line
    if (endsLine) line = undefined
    if (isField(element)) {
      if (isVisible && (element instanceof HTMLOptionElement || WITH_TEXT.has(element.type)))
        add(element, true)
    } else {
      for (const child of childrenOf(element)) {
        if (child instanceof Element) visit(child)
        else if (child instanceof Text && isVisible) add(child, whiteSpaceCollapse === 'preserve')
      }
    }
    // The words go on under the reading that is written above them.
    if (endsLine) line = display === 'ruby-text' ? before : undefined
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

/** All places in the document that show a text, or would once they are opened. */
export function findMatches(wanted: string): Match[] {
  const [exact, squeezed] = [fold(wanted, true).text, fold(wanted, false).text]
  const matches: Match[] = []
  // A frame that its page does not show knows of that only by its size.
  const isUnseen = window !== top && (innerWidth === 0 || innerHeight === 0)
  if (exact === '' || isUnseen || !document.documentElement) return matches
  for (const line of linesOf(document.documentElement)) {
    const needle = line.keepsSpace ? exact : squeezed
    const { text, placeOf } = fold(line.nodes.map(textOf).join(''), line.keepsSpace)
    // The white space between two blocks is not drawn.
    if (!line.keepsSpace && text.trim() === '') continue
    const cut = cutter(line)
    for (let at = text.indexOf(needle); at >= 0; at = text.indexOf(needle, at + needle.length)) {
      const [first, ...rest] = cut(placeOf(at), placeOf(at + needle.length, true))
      if (first && matches.push([first, ...rest]) === MAX_MATCHES) return matches
    }
  }
  return matches
}
