import { whileLoading } from './tries.ts'

/** Where a node is: its place among its siblings, for it and for each of those around it. */
type Path = number[]

interface TextInSight {
  path: Path
  offset: number
  /** How far below the window's top its line stood. */
  top: number
  /** Where the window was as wide, the page's lines wrap as they did. */
  width: number
}

/** What the user reads. */
export interface ReadingPlace {
  scroll: [x: number, y: number]
  /** At another zoom or in another window, it can be at another place of the page. */
  text?: TextInSight | undefined
  /** What scrolls within the page, as far as it is scrolled. */
  boxes?: { path: Path; scroll: [x: number, y: number] }[]
}

const FIRST_LINE = 10
const STAYS_IN_SIGHT = /^(fixed|sticky)$/
const MAX_BOXES = 5
const MOVES = ['wheel', 'touchstart', 'pointerdown', 'keydown']
/** A long list brings each of its next parts only when its end is in sight. */
const GROWTH_LIMIT = 10_000
const LOOK_PAUSE = 250

/** The last ones that were scrolled. */
const boxes = new Set<Element>()
/** The user may have begun to read before the rest of the page has come. */
let hasMoved = false

function pathTo(node: Node): Path {
  const path: Path = []
  for (let part = node; part.parentNode && part !== document.body; part = part.parentNode) {
    path.unshift([...part.parentNode.childNodes].indexOf(part as ChildNode))
  }
  return path
}

const nodeAt = (path: Path) =>
  path.reduce<Node | undefined>((around, index) => around?.childNodes[index], document.body)

/** Below the headers that stay in sight while the page scrolls. */
function firstLine(): number {
  let y = FIRST_LINE
  let part = document.elementFromPoint(innerWidth / 2, y)
  while (part) {
    if (STAYS_IN_SIGHT.test(getComputedStyle(part).position)) {
      y = Math.max(y, part.getBoundingClientRect().bottom) + FIRST_LINE
      part = document.elementFromPoint(innerWidth / 2, y)
    } else part = part.parentElement
  }
  return y
}

/** Nothing where the text is not drawn. */
function lineTop(text: Text, offset: number): number | undefined {
  const letters = new Range()
  letters.setStart(text, Math.min(offset, text.length))
  // A space at a line's end may take no room.
  letters.setEnd(text, Math.min(offset + 2, text.length))
  return letters.getClientRects()[0]?.top
}

function textInSight(): TextInSight | undefined {
  if (scrollY === 0 && boxes.size === 0) return undefined
  const { offsetNode: text, offset = 0 } = document.caretPositionFromPoint(innerWidth / 2, firstLine()) ?? {}
  if (!(text instanceof Text)) return undefined
  return { path: pathTo(text), offset, top: lineTop(text, offset) ?? 0, width: innerWidth }
}

export const readingPlace = (): ReadingPlace => ({
  scroll: [scrollX, scrollY],
  text: textInSight(),
  boxes: [...boxes]
    .filter(box => box.isConnected)
    .map(box => ({ path: pathTo(box), scroll: [box.scrollLeft, box.scrollTop] })),
})

/** How far the text is from its place, if its lines wrap in another way now. */
function shiftOf({ path, offset, top, width }: TextInSight): number | undefined {
  const text = width === innerWidth ? undefined : nodeAt(path)
  const nowAt = text instanceof Text ? lineTop(text, offset) : undefined
  return nowAt === undefined ? undefined : nowAt - top
}

const isAt = (element: Element, top: number) => Math.abs(element.scrollTop - top) < 2

/**
 * Scrolls to where the user was, also in a page that only grows there, until they do anything themselves. `mayScroll` tells
 * whether the page leaves that to the browser.
 */
export function returnTo({ scroll, text, boxes = [] }: ReadingPlace, mayScroll = () => true): void {
  const { href } = location
  const page = document.scrollingElement ?? document.documentElement
  const places = () => [
    ...boxes.flatMap(({ path, scroll }) => {
      const box = nodeAt(path)
      return box instanceof Element ? { box, scroll } : []
    }),
    { box: page, scroll },
  ]
  let isThere = scroll.every(each => each === 0) && boxes.length === 0
  const scrollBack = () => {
    // The user may have gone on within the page.
    if (isThere || hasMoved || location.href !== href || !mayScroll()) return
    const parts = places()
    for (const { box, scroll } of parts)
      box.scrollTo({ left: scroll[0], top: scroll[1], behavior: 'instant' })
    const shift = text && shiftOf(text)
    const around = shift && parts.find(({ box }) => box.contains(nodeAt(text.path)!))?.box
    if (around) around.scrollBy({ top: shift, behavior: 'instant' })
    // Pictures can still come in above.
    isThere =
      document.readyState === 'complete' &&
      parts.length > boxes.length &&
      (around ? Math.abs(shiftOf(text!) ?? 0) < 2 : parts.every(({ box, scroll }) => isAt(box, scroll[1])))
  }
  // Before content that comes late is seen, or the user would click what then moves away.
  const growth = new ResizeObserver(() => {
    // A list that is always drawn with its end in sight doesn't hear that the user comes there for the next part.
    const isWithin = page.scrollHeight - 2 * innerHeight >= scroll[1]
    if (isWithin) scrollBack()
    else requestAnimationFrame(scrollBack)
  })
  for (const part of [document.documentElement, document.body]) if (part) growth.observe(part)
  let height = 0
  // A page can also grow within parts that keep their height.
  const look = setInterval(() => {
    const now = places().reduce((sum, { box }) => sum + box.scrollHeight, 0)
    if (now !== height) scrollBack()
    height = now
  }, LOOK_PAUSE)
  const stopLooking = () => {
    growth.disconnect()
    clearInterval(look)
  }
  whileLoading(isLast => {
    scrollBack()
    if (isLast) setTimeout(stopLooking, GROWTH_LIMIT)
  })
}

/** Takes note of what is scrolled, and whether the user has moved. */
export function watchReading(): void {
  const waiting = new AbortController()
  const onMove = (event: Event) => {
    const isAtEnd = event instanceof WheelEvent && event.deltaY < 0 && scrollY === 0
    if (isAtEnd) return
    hasMoved = true
    waiting.abort()
  }
  for (const type of MOVES)
    addEventListener(type, onMove, { capture: true, passive: true, signal: waiting.signal })
  const onScroll = ({ target }: Event) => {
    if (!(target instanceof Element)) return
    boxes.delete(target)
    boxes.add(target)
    const [oldest] = boxes
    if (boxes.size > MAX_BOXES) boxes.delete(oldest!)
  }
  addEventListener('scroll', onScroll, { capture: true, passive: true })
}
