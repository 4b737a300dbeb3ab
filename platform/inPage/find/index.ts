import { TEXT_MOVED } from '../../../messages/viewers.ts'
import { isTabStop } from '../../shared/tabStop.ts'
import { focusedElement } from '../place.ts'
import { SEARCH_ENDED } from '../wire.ts'
import { type FramePlace, findMatches, type Match, numberIn, type Piece } from './matches.ts'
import { firstOnScreen, holdersOf, isOnScreen, rangeOf, reveal } from './reveal.ts'

/**
 * Finds text in a frame and marks it with CSS highlights, so that neither the page's document nor its selection
 * changes. Loaded into a frame when something is first searched for there.
 */

export interface FrameMatches {
  count: number
  /** The first on the screen. */
  onScreen: number
  /** The one where the active match began. */
  active?: number
  /** The frame's own among those of the document that holds it. */
  number: number
  frames: FramePlace[]
}

export interface FrameFind {
  /** Marks all matches. A new search goes on from the match before only if that is still on the screen. */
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

let searched = ''
let matches: Match[] = []
/** Outlives the search: the next one goes on from there. */
let active: Match | undefined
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
  piece.node.before(place)
  const isSeen = takesFocus(place)
  place.remove()
  // Nothing can have it in a drawing, for instance.
  dropFocus()
  // An extension's page is refused the focus until it has the keyboard.
  if (!isSeen && !document.hasFocus()) addEventListener('focus', () => leaveFocusAt(piece), { once: true })
}

const find: FrameFind = {
  search(text, isNew = false) {
    if (!document.adoptedStyleSheets.includes(sheet)) document.adoptedStyleSheets.push(sheet)
    searched = text
    const found = findMatches(text)
    matches = found.matches
    mark(MATCHES, matches.flat(), 0)
    if (isNew && active && !isOnScreen(active)) active = undefined
    const same = matches.findIndex(([{ node, from }]) => node === active?.[0].node && from === active[0].from)
    const isKept = same >= 0
    return {
      count: matches.length,
      onScreen: isKept ? same : firstOnScreen(matches),
      active: isKept ? same : undefined,
      number: numberIn(parent, window),
      frames: found.frames,
    }
  },

  activate(index) {
    active = index === undefined ? undefined : matches[index]
    outline?.cancel()
    mark(ACTIVE, active ?? [], 1)
    if (!active) return
    const [first] = active
    reveal(first)
    if (first.node instanceof Text || rangeOf(first)) return
    outline = first.node.animate({ outline: '2px solid #ff9632' }, { fill: 'forwards' })
  },

  end(action) {
    matches = []
    outline?.cancel()
    CSS.highlights.delete(MATCHES)
    CSS.highlights.delete(ACTIVE)
    // The page's developer would find it among their own.
    document.adoptedStyleSheets = document.adoptedStyleSheets.filter(each => each !== sheet)
    if (!active || action === 'clearSelection') return false
    const holders = holdersOf(active[0])
    // The keys are for the link, field or editor that holds it. A field without the selection would write none.
    leftIn = holders.filter(isTabStop).find(takesFocus)
    if (!leftIn) leaveFocusAt(active[0])
    select(active)
    holders[0]?.dispatchEvent(new Event(SEARCH_ENDED, { bubbles: true, composed: true }))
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
  if (matches.length === 0) return
  const index = active && matches.indexOf(active)
  const { active: kept } = find.search(searched)
  // A match that has stayed where it was is not scrolled to again.
  if (kept === undefined) find.activate(index)
  else active = matches[kept]
})

Object.defineProperty(globalThis, 'corvellaFind', { value: find })
