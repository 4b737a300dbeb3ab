import { createHash } from 'node:crypto'
import { isRecord } from '../../messages/define.ts'

/** The text form of a value from outside; empty for what has none. */
const textOf = (value: unknown): string =>
  value === null || value === undefined || typeof value === 'object' ? '' : String(value)

export const isStr = (value: unknown, max: number): value is string =>
  typeof value === 'string' && value.length <= max

/** The first characters of a text. Half a character at the end would come back from a database as another one. */
export const cutText = (value: unknown, max: number): string => textOf(value).slice(0, max).toWellFormed()

/** A text of one line without space around it. Cleaning it again changes nothing. */
export const cleanText = (value: unknown, max: number): string =>
  cutText(
    textOf(value)
      .replace(/\p{Cc}/gu, ' ')
      .trim(),
    max,
  ).trimEnd()

const WEB = ['http:', 'https:']

export const webUrl = (url: unknown, protocols: readonly string[] = WEB): url is string =>
  isStr(url, 2048) && URL.canParse(url) && protocols.includes(new URL(url).protocol)

/** JSON in which equal values have equal texts. */
export function stableStringify(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(stableStringify).join(',')}]`
  if (!isRecord(value)) return JSON.stringify(value) ?? 'null'
  const members = Object.keys(value)
    .sort()
    .map(key => `${JSON.stringify(key)}:${stableStringify(value[key])}`)
  return `{${members.join(',')}}`
}

export const hashValue = (value: unknown): string =>
  createHash('sha256').update(stableStringify(value)).digest('hex').slice(0, 32)

/** How long an item is before it is sealed. */
export const plaintextBytes = (key: string, value: unknown, modified: number): number =>
  Buffer.byteLength(JSON.stringify({ k: key, v: value, d: false, m: modified }))
