import { createHash } from 'node:crypto'
import { isNumberMode, isTextMode, type Watcher } from '../../messages/watchers.ts'

export const PAGE_CHANGED = 'The page changed: '

/** The whole part of the first number, with its thousands set off as one country or another does. */
const WHOLE_PARTS = [
  // "1.299" alone can be one and a bit: more must speak for thousands.
  /^\D*(?:€|EUR)\s([1-9]\d{0,2}(?:\.\d{3})+)(?!\d)/,
  /^\D*([1-9]\d{0,2}(?:\.\d{3})+)(?=,\d|[.,][-–—]|\s?(?:€|EUR))/,
  /^\D*([1-9]\d{0,2}(?:\.\d{3}){2,})(?!\d)/,
  /^\D*(\d{1,2}(?:,\d{2})+,\d{3})(?!\d)/,
  // What stands on the next line is another number.
  /^\D*([1-9]\d{0,2}(?:(?:[,'’]|[^\S\n\v\f\r\u2028\u2029])\d{3})+|\d+)/,
]
const FRACTION = /^(?:\.(\d+)|,(\d{1,2})(?!\d))/
const FRACTION_OF_ONE = /^[.,](\d+)/

/** The first number in a text. */
export function parsePrice(text: string): number | undefined {
  for (const pattern of WHOLE_PARTS) {
    const [upTo, whole] = pattern.exec(text) ?? []
    if (!upTo || !whole) continue
    const fraction = whole === '0' ? FRACTION_OF_ONE : FRACTION
    const [, afterPoint, afterComma] = fraction.exec(text.slice(upTo.length)) ?? []
    return Number(`${whole.replace(/\D/g, '')}.${afterPoint ?? afterComma ?? 0}`)
  }
  return undefined
}

interface Reading {
  holds: boolean
  value: string | number | null
  hash?: string
  problem?: string
}

function evaluate(watcher: Watcher, text: string): Reading {
  const { mode, number, lastHash } = watcher
  if (isTextMode(mode)) {
    const isThere = text.toLowerCase().includes(watcher.text.toLowerCase())
    return { holds: isThere === (mode === 'appears'), value: watcher.text }
  }
  if (isNumberMode(mode)) {
    const value = parsePrice(text)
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
