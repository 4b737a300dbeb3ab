import { createHash } from 'node:crypto'
import { withoutAges } from '../../ext/ages.ts'
import { CURRENCY } from '../../ext/currency.ts'
import { isNumberMode, isTextMode, type Watcher } from '../../messages/watchers.ts'

export const PAGE_CHANGED = 'The page changed: '
const OTHER_CHOICE = 'The page opens with'

/** A country sets off all thousands by the same mark, and India some in twos. */
const THOUSANDS = String.raw`[1-9]\d{0,2}(?<mark>[.,'’ ])(?:\d{2,3}\k<mark>){0,5}\d{3}(?!\d)`
/** Between a number and its currency: "899 – 999 €" and "49,– €". */
const TAIL = String.raw`(?: ?[-–—] ?\d[\d.,]*(?: \d{3})*|[.,]?[-–—])?`
/** A currency that touches the next number belongs to that. */
const NUMBER = new RegExp(
  String.raw`(?<minus>(?<![\p{L}\d])[-−–])?(?<sign>${CURRENCY} ?)?(?<whole>${THOUSANDS}|\d+)(?:[.,](?<rest>\d+))?(?:(?<scale>[kKM])(?![\p{L}\d]))?(?<unit>${TAIL} ?${CURRENCY}(?!\d))?`,
  'gu',
)

/** "12.4k" stars */
const ZEROS: Record<string, number> = { k: 3, K: 3, M: 6 }

/** "49€99" is how France writes 49.99. */
const CENTS_AFTER_SIGN = /(?<!€\s?[\d.,]{0,20})(?<=\d)€(\d\d)(?![\d.,]|\s?€)/g

type Found = Record<string, string | undefined>
/** "-€20" is what a sale takes off. */
const isAmount = ({ minus, sign, unit }: Found) => Boolean(sign || unit) && !minus
/** An empty cart above the price costs nothing. */
const isSome = ({ whole = '', rest = '' }: Found) => /[1-9]/.test(whole + rest)

/**
 * The first amount with a currency in a text, or else the first number. "1.299" is a thousand in one country, and one and
 * a bit in another: it is the latter where the number that it is to be compared with is alike.
 */
export function parsePrice(text: string, limit = Number.POSITIVE_INFINITY): number | undefined {
  const plainText = text.replace(/\p{Zs}|\t/gu, ' ').replace(CENTS_AFTER_SIGN, ',$1 €')
  const numbers = Array.from(plainText.matchAll(NUMBER), ({ groups = {} }) => groups)
  const amounts = numbers.filter(isAmount)
  const { minus, whole, rest, scale = '' } = amounts.find(isSome) ?? amounts[0] ?? numbers[0] ?? {}
  if (!whole) return undefined
  const value = Number(`${minus ? '-' : ''}${whole.replace(/\D/g, '')}.${rest ?? 0}e${ZEROS[scale] ?? 0}`)
  const small = rest || minus || scale ? value : Number(whole.replace(',', '.'))
  return small * 3 > limit && small < limit * 3 ? small : value
}

/** As a reader sees it: pages have spaces, quotes and hyphens of many kinds. */
const plain = (text: string) =>
  text
    .normalize('NFKC')
    .replace(/[\u00ad\u200b-\u200d\u2060]/g, '')
    .replace(/[‘’]/g, "'")
    .replace(/[“”„]/g, '"')
    .replace(/[‐‑]/g, '-')
    .replace(/\s+/g, ' ')
    .toLowerCase()

/** "Unavailable" and "indisponible" say the contrary of the word in them. */
function shows(text: string, wanted: string, isWord = false): boolean {
  const parts = plain(text).split(plain(wanted))
  return parts.slice(1).some((after, at) => {
    const before = parts[at]!
    const isInWord = /\p{L}$/u.test(before) || /^\p{L}/u.test(after)
    return !/(?<!\p{L})(?:un|in)$/u.test(before) && !(isWord && isInWord)
  })
}

/** What a price has become when a game is given away: "-100% Free". */
const IS_FREE = /(?<!\S)(?:free|gratis|kostenlos|gratuit)$/i

const hasCurrency = (text: string) => new RegExp(CURRENCY, 'u').test(text)

interface Reading {
  holds: boolean
  value: string | number | null
  hash?: string
  problem?: string
}

function evaluate(watcher: Watcher, text: string): Reading {
  const { mode, number, lastHash, lastCheck, lastError } = watcher
  if (isTextMode(mode)) {
    // Who picks "Fully booked" and waits for "Book" means the word.
    const isWord = mode === 'appears' && shows(watcher.selectorText, watcher.text)
    const isThere = shows(text, watcher.text, isWord)
    return { holds: isThere === (mode === 'appears'), value: watcher.text }
  }
  if (isNumberMode(mode)) {
    // Where a price was picked, "4.5 stars" or "-20%" is another part that has come into its place.
    const isOther = hasCurrency(watcher.selectorText) && !hasCurrency(text)
    const price = isOther ? undefined : parsePrice(text, number ?? undefined)
    const value = isOther && IS_FREE.test(text) ? 0 : price
    if (value === undefined)
      return { holds: false, value: null, problem: 'No number found in the watched part.' }
    const isBeyond = (price: number) =>
      number !== null && (mode === 'below' ? price < number : price > number)
    const holds = isBeyond(value)
    // What the user had chosen in the page, such as a larger size, may not be in its address.
    const isFirst = !lastCheck || lastError?.startsWith(OTHER_CHOICE)
    const picked = isFirst ? parsePrice(watcher.selectorText, number ?? undefined) : undefined
    if (holds && picked !== undefined && !isBeyond(picked))
      return { holds: false, value: null, problem: `${OTHER_CHOICE} ${value} there, not with ${picked}.` }
    return { holds, value }
  }
  const collapsed = text.replace(/\s+/g, ' ').trim()
  const hash = createHash('sha256')
    .update(withoutAges(collapsed).trim() || collapsed)
    .digest('hex')
  return {
    holds: Boolean(lastHash) && hash !== lastHash,
    value: collapsed.slice(0, 160).toWellFormed(),
    hash,
  }
}

function hitMessage({ mode, text, number }: Watcher, value: Reading['value']): string {
  if (isTextMode(mode)) return `"${text}" is ${mode === 'appears' ? 'now' : 'no longer'} on the page.`
  if (isNumberMode(mode)) return `Now ${value} (${mode} ${number}).`
  return PAGE_CHANGED + String(value).slice(0, 120).toWellFormed()
}

/**
 * What a watcher notes of a page's text; with a `lastMessage` when it fires. A condition fires as it comes true, a
 * change every time.
 */
export function judge(watcher: Watcher, text: string, now = Date.now()): Partial<Watcher> {
  const { holds, value, hash, problem } = evaluate(watcher, text)
  const fires = holds && (hash !== undefined || !watcher.lastHit)
  return {
    lastCheck: now,
    lastError: problem ?? null,
    lastValue: value,
    lastHit: holds,
    ...(hash && { lastHash: hash }),
    ...(fires && { lastFired: now, unread: true, lastMessage: hitMessage(watcher, value) }),
  }
}

/** Whether a page that could not load its data would say the same. */
export function isExcusable(watcher: Watcher, text: string): boolean {
  const { lastHit, lastError } = judge(watcher, text)
  const isData = isNumberMode(watcher.mode) ? !lastError : watcher.mode === 'appears' && lastHit
  return isNews(watcher, text) && !isData
}

/** Whether a reading says something else than the last one, as it also does until a page has got its data. */
export function isNews(watcher: Watcher, text: string): boolean {
  const { lastHit, lastError, lastHash = null } = judge(watcher, text)
  return Boolean(lastError) || lastHit !== Boolean(watcher.lastHit) || lastHash !== (watcher.lastHash ?? null)
}
