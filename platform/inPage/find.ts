/**
 * Finds text in a frame and marks it with CSS highlights, so that neither the page's document nor its selection
 * changes. Loaded into a frame when something is first searched for there.
 */

export interface FrameFind {
  /** Marks all matches; gives their number and which of them is the first on the screen. */
  search(text: string): { count: number; onScreen: number }
  /** Makes a match the active one and brings it into view; without a number there is none. */
  activate(index?: number): void
  end(action: FindEnd): void
}

export type FindEnd = 'clearSelection' | 'keepSelection' | 'activateSelection'

const MATCHES = 'corvella-find'
const ACTIVE = 'corvella-find-active'
const SKIPPED = new Set(['SCRIPT', 'STYLE', 'NOSCRIPT', 'TEMPLATE', 'TEXTAREA', 'SELECT'])
const MAX_MATCHES = 10_000

// A style sheet made by script is not subject to the page's own policy.
const sheet = new CSSStyleSheet()
sheet.replaceSync(
  `::highlight(${MATCHES}) { background: #ffe58a; color: #000 } ::highlight(${ACTIVE}) { background: #ff9632; color: #000 }`,
)

let ranges: Range[] = []
let active: Range | undefined

/** Lists of text nodes that read as one line: inline elements go on with it, blocks and line breaks end it. */
function* linesOf(root: Node): Generator<Text[]> {
  let line: Text[] = []

  function* visit(parent: Node): Generator<Text[]> {
    for (let node = parent.firstChild; node; node = node.nextSibling) {
      if (node instanceof Text) line.push(node)
      if (!(node instanceof Element) || SKIPPED.has(node.tagName)) continue
      const { display } = getComputedStyle(node)
      if (display === 'none') continue
      const endsLine = node.tagName === 'BR' || !/^(inline|contents|ruby)/.test(display)
      if (endsLine) yield* end()
      if (node.shadowRoot) yield* visit(node.shadowRoot)
      yield* visit(node)
      if (endsLine) yield* end()
    }
  }
  function* end(): Generator<Text[]> {
    if (line.length > 0) yield line
    line = []
  }

  yield* visit(root)
  yield* end()
}

/** In a few languages small letters take more room than capitals; places in the text must stay the same. */
function fold(text: string): string {
  const folded = text.toLowerCase()
  return folded.length === text.length ? folded : text
}

function rangeIn(line: Text[], from: number, to: number): Range {
  const range = new Range()
  let start = 0
  for (const node of line) {
    const end = start + node.length
    if (from >= start && from < end) range.setStart(node, from - start)
    if (to > start && to <= end) {
      range.setEnd(node, to - start)
      break
    }
    start = end
  }
  return range
}

/** White space of any length counts as one space; `places` leads back to the text as it stands. */
function squeeze(text: string): { text: string; places: number[] } {
  const places: number[] = []
  let squeezed = ''
  for (const [place, character] of text.split('').entries()) {
    const isSpace = /\s/.test(character)
    if (isSpace && squeezed.endsWith(' ')) continue
    squeezed += isSpace ? ' ' : character
    places.push(place)
  }
  return { text: squeezed, places }
}

function findAll(wanted: string): Range[] {
  const needle = squeeze(fold(wanted)).text
  const found: Range[] = []
  if (needle === '' || !document.body) return found
  for (const line of linesOf(document.body)) {
    const raw = fold(line.map(node => node.data).join(''))
    // Most lines hold no match; taking apart their white space would cost the most time.
    if (!needle.includes(' ') && !raw.includes(needle)) continue
    const { text, places } = squeeze(raw)
    for (let at = text.indexOf(needle); at >= 0; at = text.indexOf(needle, at + needle.length)) {
      const range = rangeIn(line, places[at]!, places[at + needle.length - 1]! + 1)
      if (range.startContainer.parentElement?.checkVisibility({ visibilityProperty: true })) found.push(range)
      if (found.length === MAX_MATCHES) return found
    }
  }
  return found
}

function isOnScreen(range: Range): boolean {
  const { top, bottom, left, right } = range.getBoundingClientRect()
  return top >= 0 && bottom <= innerHeight && left >= 0 && right <= innerWidth
}

function select(range: Range): void {
  const selection = getSelection()
  selection?.removeAllRanges()
  selection?.addRange(range)
}

const find: FrameFind = {
  search(text) {
    if (!document.adoptedStyleSheets.includes(sheet)) document.adoptedStyleSheets.push(sheet)
    ranges = findAll(text)
    CSS.highlights.set(MATCHES, new Highlight(...ranges))
    const onScreen = ranges.findIndex(range => range.getBoundingClientRect().bottom > 0)
    return { count: ranges.length, onScreen: Math.max(0, onScreen) }
  },

  activate(index) {
    active = index === undefined ? undefined : ranges[index]
    const highlight = active ? new Highlight(active) : new Highlight()
    highlight.priority = 1
    CSS.highlights.set(ACTIVE, highlight)
    if (!active || isOnScreen(active)) return
    active.startContainer.parentElement?.scrollIntoView({ block: 'center', inline: 'nearest' })
  },

  end(action) {
    const link = active?.startContainer.parentElement?.closest<HTMLElement>('a[href]')
    if (active && action !== 'clearSelection') select(active)
    ranges = []
    active = undefined
    CSS.highlights.delete(MATCHES)
    CSS.highlights.delete(ACTIVE)
    if (action === 'activateSelection') link?.click()
  },
}

Object.defineProperty(globalThis, 'corvellaFind', { value: find })
