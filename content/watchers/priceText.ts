import { HEADINGS } from '../pageElements/controls.ts'
import { isVisible } from '../pageElements/describe.ts'

/** A text of the page, with the places where it begins and ends. */
interface Piece {
  text: string
  start: DOMRect
  end: DOMRect
}

function isStruckOut(element: Element): boolean {
  for (let at: Element | null = element; at; at = at.parentElement)
    if (getComputedStyle(at).textDecorationLine.includes('line-through')) return true
  return false
}

/** Some shops draw the line through the old price themselves. */
function hasDrawnLine(element: Element): boolean {
  const box = element.getBoundingClientRect()
  return ['::before', '::after'].some(line => {
    const { content, position, top, width, height } = getComputedStyle(element, line)
    if (content !== '""' || position !== 'absolute' || Number.parseFloat(height) >= 4) return false
    const place = Number.parseFloat(top) / box.height
    return place > 0.25 && place < 0.75 && Number.parseFloat(width) > box.width / 2
  })
}

/**
 * "Original price was: €100" can stand beside the price for screen readers alone: in a box of a pixel, clipped to
 * nothing, or far beside the page.
 */
function isCutAway(element: Element): boolean {
  const { width, height, right } = element.getBoundingClientRect()
  const { overflow, clipPath } = getComputedStyle(element)
  const isTiny = (width <= 1 || height <= 1) && overflow !== 'visible'
  return isTiny || clipPath === 'inset(50%)' || right < -999
}

/** The texts that are drawn, but for amounts that are struck out. */
function piecesOf(element: Element): Piece[] {
  const pieces: Piece[] = []
  const range = document.createRange()
  const texts = document.createTreeWalker(element, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT, node => {
    if (node instanceof Text) return NodeFilter.FILTER_ACCEPT
    return isCutAway(node as Element) ? NodeFilter.FILTER_REJECT : NodeFilter.FILTER_SKIP
  })
  while (texts.nextNode()) {
    const { data, parentElement } = texts.currentNode as Text
    if (!data.trim() || !parentElement) continue
    range.selectNodeContents(texts.currentNode)
    const places = range.getClientRects()
    const [start, end] = [places[0], places[places.length - 1]]
    if (!start || !end || getComputedStyle(parentElement).visibility !== 'visible') continue
    if (/\d/.test(data) && (isStruckOut(parentElement) || hasDrawnLine(parentElement))) continue
    pieces.push({ text: data.replace(/\s+/g, ' '), start, end })
  }
  return pieces
}

/** What a reader sees between two texts: nothing or a point within one price, and a new line between two numbers. */
function jointOf({ text: before, end }: Piece, { text, start }: Piece): string {
  const pair = `${before.trim()}|${text.trim()}`
  const isInLine = start.top < end.bottom && start.bottom > end.top
  const gap = Math.abs(start.left - end.right)
  if (!isInLine || gap >= end.height / 2) return isInLine && !/\d\|\d/.test(pair) ? ' ' : '\n'
  const isSmallOrRaised = start.height < end.height * 0.9 || start.bottom < end.bottom - 1
  const [, digits] = (isSmallOrRaised && /\d\|(\d\d?)[^\p{L}\d]*$/u.exec(pair)) || []
  // One digit is the number of a footnote, but for the 9 at the end of a fuel's price.
  if (digits?.length === 1) return /[.,]\d\d\|9/.test(pair) ? '' : ' '
  if (digits) return '.'
  const isOnePrice = /\d\|[.,\p{Sc}]|[.,]\|\d|(?<!\d ?)\p{Sc}\|\d/u.test(pair)
  // What follows "49 €" at once is a footnote, or another price.
  const isApart = gap >= 1 || /\s\||\|\s|\p{Sc}\|\d/u.test(`${before}|${text}`)
  return isOnePrice || !isApart ? '' : ' '
}

/**
 * An element's text for whoever looks for a price in it: one that is drawn in pieces, such as an amount with small raised
 * cents, is written in one, and one that is struck out is left out.
 */
export function drawnText(element: Element): string {
  let text = ''
  let before: Piece | undefined
  for (const piece of piecesOf(element)) {
    text += (before ? jointOf(before, piece) : '') + piece.text.trim()
    before = piece
  }
  return text
}

/** The text to look for a price in. Where the old price is struck out or hidden, the new one stands beside it. */
export function priceText(element: Element): string {
  let text = drawnText(element)
  let at = element.parentElement
  const isOld = text === '' || isStruckOut(element)
  // Of a sold-out thing the price can be hidden without a new one. Beside its name stand other amounts.
  const isBeyond = (box: Element) => !isVisible(element) && box.querySelector(HEADINGS) !== null
  while (isOld && at && !/\d/.test(text) && !isBeyond(at)) {
    text = drawnText(at)
    at = at.parentElement
  }
  return text
}
