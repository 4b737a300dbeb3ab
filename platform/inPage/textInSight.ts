/** A place in the page's text, by the places of its node and of those around it among their siblings. */
export interface TextInSight {
  path: number[]
  offset: number
  /** How far below the window's top its line stood. */
  top: number
  /** Where the window was as wide, the page's lines wrap as they did. */
  width: number
}

const FIRST_LINE = 10
const STAYS_IN_SIGHT = /^(fixed|sticky)$/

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

/** What the user reads. At another zoom or in another window, it can be at another place of the page. */
export function textInSight(): TextInSight | undefined {
  const { offsetNode: text, offset = 0 } = document.caretPositionFromPoint(innerWidth / 2, firstLine()) ?? {}
  if (!(text instanceof Text)) return undefined
  const path: number[] = []
  for (let node: Node = text; node.parentNode && node !== document.body; node = node.parentNode) {
    path.unshift([...node.parentNode.childNodes].indexOf(node as ChildNode))
  }
  return { path, offset, top: lineTop(text, offset) ?? 0, width: innerWidth }
}

/** How far the page has to be scrolled for it, if its lines wrap in another way now and it has that text. */
export function scrollTopFor({ path, offset, top, width }: TextInSight): number | undefined {
  if (width === innerWidth) return undefined
  const text = path.reduce<Node | undefined>((parent, index) => parent?.childNodes[index], document.body)
  const nowAt = text instanceof Text ? lineTop(text, offset) : undefined
  return nowAt === undefined ? undefined : Math.max(0, scrollY + nowAt - top)
}
