import { createHash } from 'node:crypto'
import { isNumberMode, isTextMode, type Watcher } from '../../messages/watchers.ts'

export const PAGE_CHANGED = 'The page changed: '

const CODES =
  'AED|ARS|AUD|BAM|BGN|BRL|CAD|CHF|CLP|CNY|COP|CZK|DKK|EGP|EUR|GBP|HKD|HUF|IDR|ILS|INR|ISK|JPY|KES|KRW|MKD|MXN|MYR|' +
  'NGN|NOK|NZD|PKR|PLN|PYG|RON|RSD|RUB|SAR|SEK|SGD|THB|TWD|UAH|USD|UYU|VND|ZAR'
/** A currency's sign or code. "$1.299" can be one and a bit, as can a price for a litre. */
const MONEY = String.raw`(?<!\p{L})(?:(?!\$)\p{Sc}|${CODES}|R\$|TL|Rp|[Ee]uro?|[Kk]r|[Kk]č|zł|лв|грн|Ft|[Ll]ei|din|đ)(?!\p{L})`
const PER_LITRE = String.raw`\s?/\s?(?:[lL](?:it(?:er|re))?|ltr|gal|kWh)\b`
const THOUSANDS = String.raw`([1-9]\d{0,2}(?:\.\d{3})+)`
const RANGE = String.raw`(?:\s?[-–—]\s?[\d.]+)?`
/** What stands on the next line is another number. */
const SPACE = String.raw`[^\S\n\v\f\r\u2028\u2029]`
const CURRENCY = String.raw`(?:\$|${MONEY})`
/** An empty cart costs nothing, and stands above the price. */
const NOT_ZERO = String.raw`(?!0+(?:[.,]0+)?(?![.,]?\d))`
const DIGITS = String.raw`\d(?:[\d.,'’]|${SPACE}(?=\d{3}(?!\d))){0,20}[-–—]?`
/**
 * Where an amount with its currency begins. A sign that touches the next number belongs to that. "-€20" is what a sale
 * takes off.
 */
const AMOUNT = new RegExp(
  String.raw`(?<![-−–])${CURRENCY}${SPACE}?${NOT_ZERO}\d|(?<![-−–\d.,])${NOT_ZERO}${DIGITS}${RANGE}${SPACE}?${CURRENCY}(?!\d)`,
  'u',
)

const FOR_A_LITRE = new RegExp(String.raw`^\D*(\d+)(?=[.,]\d+\s?${MONEY}${PER_LITRE})`, 'u')
/** The whole part of the first number, with its thousands set off as one country or another does. */
const WHOLE_PARTS = [
  FOR_A_LITRE,
  // "1.299" alone can be one and a bit: more must speak for thousands.
  new RegExp(String.raw`^\D*${MONEY}\s?${THOUSANDS}(?!\d|${PER_LITRE})`, 'u'),
  new RegExp(
    String.raw`^\D*${THOUSANDS}(?=,\d|\.\d\d(?!\d)|[.,:][-–—]|${RANGE}\s?${MONEY}(?!${PER_LITRE}))`,
    'u',
  ),
  /^\D*([1-9]\d{0,2}(?:\.\d{3}){2,})(?!\d)/,
  /^\D*(\d{1,2}(?:,\d{2})+,\d{3})(?!\d)/,
  new RegExp(String.raw`^\D*([1-9]\d{0,2}(?:(?:[,'’]|${SPACE})\d{3})+|\d+)`),
]
const FRACTION = /^(?:\.(\d+)|,(\d{1,2})(?!\d))/
const ANY_FRACTION = /^[.,](\d+)/

/** "49€99" is how France writes 49.99. */
const CENTS_AFTER_SIGN = /(?<!€\s?[\d.,]*)(?<=\d)€(\d\d)(?![\d.,]|\s?€)/g

/** The first amount with a currency in a text, or else the first number. */
export function parsePrice(wholeText: string): number | undefined {
  const plainText = wholeText.replace(CENTS_AFTER_SIGN, ',$1 €')
  const text = plainText.slice(Math.max(0, plainText.search(AMOUNT)))
  for (const pattern of WHOLE_PARTS) {
    const [upTo, whole] = pattern.exec(text) ?? []
    if (!upTo || !whole) continue
    const fraction = whole === '0' || pattern === FOR_A_LITRE ? ANY_FRACTION : FRACTION
    const [, afterPoint, afterComma] = fraction.exec(text.slice(upTo.length)) ?? []
    // "-7 °C" is below zero, and "10-20" a range.
    const sign = /(?:^|\s)[-−–]$/.test(upTo.slice(0, -whole.length)) ? '-' : ''
    return Number(`${sign}${whole.replace(/\D/g, '')}.${afterPoint ?? afterComma ?? 0}`)
  }
  return undefined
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
const shows = (text: string, wanted: string): boolean =>
  plain(text)
    .split(plain(wanted))
    .slice(0, -1)
    .some(before => !/(?<!\p{L})(?:un|in)$/u.test(before))

const hasCurrency = (text: string) => new RegExp(CURRENCY, 'u').test(text)

interface Reading {
  holds: boolean
  value: string | number | null
  hash?: string
  problem?: string
}

function evaluate(watcher: Watcher, text: string): Reading {
  const { mode, number, lastHash } = watcher
  if (isTextMode(mode)) {
    const isThere = shows(text, watcher.text)
    return { holds: isThere === (mode === 'appears'), value: watcher.text }
  }
  if (isNumberMode(mode)) {
    // Where a price was picked, "4.5 stars" or "-20%" is another part that has come into its place.
    const isOther = hasCurrency(watcher.selectorText) && !hasCurrency(text)
    const value = isOther ? undefined : parsePrice(text)
    if (value === undefined)
      return { holds: false, value: null, problem: 'No number found in the watched part.' }
    return { holds: number !== null && (mode === 'below' ? value < number : value > number), value }
  }
  const collapsed = text.replace(/\s+/g, ' ').trim()
  const hash = createHash('sha256').update(collapsed).digest('hex')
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
export const isExcusable = (watcher: Watcher, text: string): boolean =>
  isNews(watcher, text) && !(watcher.mode === 'appears' && judge(watcher, text).lastHit)

/** Whether a reading says something else than the last one, as it also does until a page has got its data. */
export function isNews(watcher: Watcher, text: string): boolean {
  const { lastHit, lastError, lastHash = null } = judge(watcher, text)
  return Boolean(lastError) || lastHit !== Boolean(watcher.lastHit) || lastHash !== (watcher.lastHash ?? null)
}
