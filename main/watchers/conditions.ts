import { createHash } from 'node:crypto'
import { isNumberMode, isTextMode, type Watcher } from '../../messages/watchers.ts'

export const PAGE_CHANGED = 'The page changed: '

const DECIMAL_COMMA = /^(\d{1,3}(?:\.\d{3})+),(\d+)/
/** Groups are set off by commas or blanks. What stands on the next line is another number. */
const DECIMAL_POINT = /^(\d{1,3}(?:(?:,|[^\S\n\v\f\r\u2028\u2029])\d{3})+|\d+)(?:\.(\d+))?/

/** The first number in a text. */
export function parsePrice(text: string): number | undefined {
  const start = text.search(/\d/)
  if (start < 0) return undefined
  const rest = text.slice(start)
  const [, whole = '', fraction = '0'] = DECIMAL_COMMA.exec(rest) ?? DECIMAL_POINT.exec(rest) ?? []
  return Number(`${whole.replace(/\D/g, '')}.${fraction}`)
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
