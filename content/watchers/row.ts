import type { PickedPart } from '../../messages/watchers.ts'
import { HEADINGS, isListed, LISTED } from '../skills/controls.ts'
import { corvCssPath, linesOf, ofSameTag, ownText } from '../skills/describe.ts'
import { isDate, isPrice } from '../skills/kindsOfText.ts'
import { isBefore } from '../skills/surroundings.ts'
import { headingOf, isLasting, textsIn } from './rowTexts.ts'

const tagOf = (element: Element) => CSS.escape(element.localName)

const numbered = (element: Element) =>
  `${tagOf(element)}:nth-of-type(${ofSameTag(element).indexOf(element) + 1})`

const hasPrice = (part: Element) => isPrice(ownText(part))

/** The texts that can tell a part's row from others, those first that stay the longest. */
function namesOf(row: Element, part: Element): string[] {
  // A price is that of the thing beside it. Another text is news about what stands before it, or else the row's own name.
  const texts = textsIn(row, part, each => !hasPrice(part) && isBefore(part, each))
  const names = [...headingOf(row, part), ...texts.filter(isLasting)]
  // "500 g" tells one pack from another, but "3 left" says nothing about the one thing of a page.
  const hasKinds = hasPrice(part) && (names.length > 0 || isListed(row))
  return hasKinds ? [...names, ...texts.filter(text => !isPrice(text) && !isDate(text))] : names
}

/** As few of the lines as no other row has all of; none when even all of them don't tell it. */
function tellingLines(lines: string[], others: readonly Element[]): string[] {
  let alike = others.map(other => linesOf(other))
  if (alike.length === 0) return lines.slice(0, 1)
  const telling = lines.filter(line => {
    const left = alike.filter(its => its.includes(line))
    const tells = left.length < alike.length
    alike = left
    return tells
  })
  return alike.length > 0 ? [] : telling
}

/** Where a part stands. In a list, its row is known by its words, as others can come in above it. */
export function describePlace(part: Element): Pick<PickedPart, 'selector' | 'row'> {
  let place = { selector: corvCssPath(part, { isExact: true }), row: '' }
  // A headline is watched for the next one in its place.
  if (!hasPrice(part) && (part.closest(HEADINGS) || part.querySelector(HEADINGS))) return place
  let path = numbered(part)
  let known: string[] = []
  const marks: string[] = []
  for (
    let row = part.parentElement, up = 1;
    row?.parentElement && row !== document.body;
    row = row.parentElement, up++
  ) {
    const others = ofSameTag(row).filter(each => each !== row)
    const likes = others.flatMap(other => other.querySelector(`:scope > ${path}`) ?? [])
    const isOneOfMany = likes.some(like => hasPrice(like) === hasPrice(part))
    const isRow = isOneOfMany || (isListed(row) && !row.querySelector(LISTED))
    const lines = isRow ? tellingLines([...(isOneOfMany ? known : []), ...namesOf(row, part)], others) : []
    path = `${lines.length > 0 ? tagOf(row) : numbered(row)} > ${path}`
    if (lines.length === 0) continue
    known = lines
    marks.push(...lines.map(line => `${up} ${line}`))
    const list = corvCssPath(row.parentElement, { isExact: true })
    place = { selector: `${list} > ${path}`, row: marks.join('\n') }
  }
  return place
}

function ancestor(element: Element, levels: number): Element {
  let at = element
  for (let level = levels; level > 0; level--) at = at.parentElement ?? at
  return at
}

/** The described part. Where several could be it, none is. */
export function findPart(selector: string, row: string): Element | null {
  if (!row) return document.querySelector(selector)
  const marks = row.split('\n').map(mark => {
    const [up = ''] = mark.split(' ', 1)
    return { up: Number(up), line: mark.slice(up.length + 1) }
  })
  const path = selector.split(' > ')
  const inList = path.splice(-1 - Math.max(...marks.map(({ up }) => up)))
  const list = document.querySelector(path.join(' > '))
  const parts = [...(list?.querySelectorAll(`:scope > ${inList.join(' > ')}`) ?? [])].filter(part =>
    marks.every(({ up, line }) => linesOf(ancestor(part, up)).includes(line)),
  )
  return parts.length === 1 ? parts[0]! : null
}
