import { TEXT_MOVED } from '../../../messages/viewers.ts'
import { isTabStop } from '../../shared/tabStop.ts'
import { focusedElement } from '../place.ts'
import { SEARCH_ENDED } from '../wire.ts'
import { type FramePlace, findMatches, type Match, numberIn, type Piece, textOf } from './matches.ts'
import { firstOnScreen, holdersOf, isOffScreen, rangeOf, reveal } from './reveal.ts'

/**
 * Finds text in a frame and marks it with CSS highlights, so that neither the page's document nor its selection
 * changes. Loaded into a frame when something is first searched for there.
 */

export interface FrameMatches {
  count: number
  /** The first on the screen. */
  onScreen: number
  /** The one where the active match began, or halfway between two when that has been written over. */
  active?: number
  /** The frame's own among those of the document that holds it. */
  number: number
  frames: FramePlace[]
}

export interface FrameFind {
  /**
   * Marks all matches, and leaves the reader where they are. A new search goes on from the match before only if that is
   * still on the screen.
   */
  search(text: string, isNew?: boolean): FrameMatches
  /** Makes a match the active one and brings it into view; without a number there is none. */
  activate(index?: number): void
  /** Tells whether that leaves the user in this frame. */
  end(action: FindEnd): boolean
  /** Takes the focus to where the search has left the user, from whichever frame has it. */
  takeFocus(): void
}

export type FindEnd = 'clearSelection' | 'keepSelection' | 'activateSelection'

const MATCHES = 'corvella-find'
const ACTIVE = 'corvella-find-active'

// A style sheet made by script is not subject to the page's own policy.
const sheet = new CSSStyleSheet()
sheet.replaceSync(
  `::highlight(${MATCHES}) { background: #ffe58a; color: #000 } ::highlight(${ACTIVE}) { background: #ff9632; color: #000 }`,
)

// These outlive the search: the next one goes on from there.
let searched = ''
let matches: readonly Match[] = []
let active: number | undefined
let address = ''
/** Tells the active match from the next one, which gets into its place when it is cut out with its line. */
let textBehind = ''
/** Round a field in which the match itself can't be marked. */
let outline: Animation | undefined
/** What has the focus after a search, if anything. */
let leftIn: Element | undefined

function mark(name: string, pieces: readonly Piece[], priority: number): void {
  const highlight = new Highlight()
  highlight.priority = priority
  for (const piece of pieces) {
    const range = rangeOf(piece)
    if (range) highlight.add(range)
  }
  CSS.highlights.set(name, highlight)
}

const activeMatch = (): Match | undefined => matches[active ?? -1]

const readBehind = ({ node, to }: Piece) => textOf(node).slice(to, to + 30)

function markActive(): void {
  const match = activeMatch()
  if (match) textBehind = readBehind(match[0])
  outline?.cancel()
  mark(ACTIVE, match ?? [], 1)
  if (!match || match[0].node instanceof Text || rangeOf(match[0])) return
  outline = match[0].node.animate({ outline: '2px solid #ff9632' }, { fill: 'forwards' })
}

/** Where the active match is among those found now. */
function findAgain(text: string, found: readonly Match[]): number | undefined {
  const last = activeMatch()?.[0]
  const same = found.findIndex(([{ node, from }]) => node === last?.node && from === last.from)
  if (active === undefined || text !== searched) return same < 0 ? undefined : same
  const countBeside = (all: readonly Match[]) => all.filter(([{ node }]) => node === last?.node).length
  const isCutOut = countBeside(found) < countBeside(matches) && readBehind(last!) !== textBehind
  if (same >= 0 && !isCutOut) return same
  const lost = matches.length - found.length
  // A line or an editor that was drawn anew keeps its place, and another page of the same application has none yet.
  if (last?.node.isConnected === false && (Math.abs(lost) > 1 || address !== location.href)) return undefined
  // The user may have written over it.
  return last && lost > 0 ? Math.min(active, found.length) - 0.5 : active
}

function select(match: Match): void {
  const [first] = match
  const last = match.at(-1)!
  if (first.node instanceof Text) getSelection()?.setBaseAndExtent(first.node, first.from, last.node, last.to)
  else if ('selectionStart' in first.node && first.node.selectionStart !== null)
    first.node.setSelectionRange(first.from, first.to)
}

function takesFocus(element: Element): boolean {
  if (element instanceof HTMLElement) element.focus({ preventScroll: true })
  // A component is its document's active element when a field in it has the focus.
  return focusedElement() === element
}

function dropFocus(): void {
  focusedElement()?.blur()
}

/** Takes the focus from all. Tab goes on from where the engine has last seen it: the selection counts for nothing. */
function leaveFocusAt(piece: Piece): void {
  const place = document.createElement('span')
  place.tabIndex = -1
  // Nothing can have it in a drawing.
  const drawing = piece.node.parentElement?.closest('svg:not(:root)')
  ;(drawing ?? piece.node).before(place)
  const isSeen = takesFocus(place)
  place.remove()
  dropFocus()
  // An extension's page is refused the focus until it has the keyboard.
  if (!isSeen && !document.hasFocus()) addEventListener('focus', () => leaveFocusAt(piece), { once: true })
}

const find: FrameFind = {
  search(text, isNew = false) {
    if (!document.adoptedStyleSheets.includes(sheet)) document.adoptedStyleSheets.push(sheet)
    const found = findMatches(text)
    const last = activeMatch()
    active = findAgain(text, found.matches)
    searched = text
    address = location.href
    matches = found.matches
    const place = activeMatch() ?? last
    if (isNew && place && isOffScreen(place)) active = undefined
    mark(MATCHES, matches.flat(), 0)
    markActive()
    return {
      count: matches.length,
      onScreen: active ?? firstOnScreen(matches),
      active,
      number: numberIn(parent, window),
      frames: found.frames,
    }
  },

  activate(index) {
    active = index
    markActive()
    const match = activeMatch()
    if (match) reveal(match[0])
  },

  end(action) {
    const isLeft = active !== undefined && action !== 'clearSelection'
    const marked = [...(CSS.highlights.get(ACTIVE) ?? [])]
    // The page has drawn the match anew.
    if (isLeft && marked.some(({ collapsed }) => collapsed)) find.search(searched)
    outline?.cancel()
    CSS.highlights.delete(MATCHES)
    CSS.highlights.delete(ACTIVE)
    // The page's developer would find it among their own.
    document.adoptedStyleSheets = document.adoptedStyleSheets.filter(each => each !== sheet)
    if (!isLeft) return false
    const match = activeMatch()
    const holders = match ? holdersOf(match[0]) : []
    // The keys are for the link, field or editor that holds it. A field without the selection would write none.
    leftIn = holders.filter(isTabStop).find(takesFocus)
    if (match && !leftIn) leaveFocusAt(match[0])
    if (match) select(match)
    else dropFocus()
    const place = holders[0] ?? window
    place.dispatchEvent(new Event(SEARCH_ENDED, { bubbles: true, composed: true }))
    const link = holders.find(holder => holder.matches('a[href]'))
    if (action === 'activateSelection' && link instanceof HTMLElement) link.click()
    return true
  },

  takeFocus() {
    window.focus()
    if (leftIn) takesFocus(leftIn)
    else dropFocus()
  },
}

addEventListener(TEXT_MOVED, () => {
  if (!CSS.highlights.has(MATCHES)) return
  const last = activeMatch()
  find.search(searched)
  const match = activeMatch()
  // One that has stayed where it was is not scrolled to again.
  if (match && match[0].node !== last?.[0].node) reveal(match[0])
})

Object.defineProperty(globalThis, 'corvellaFind', { value: find })
