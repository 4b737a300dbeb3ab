import { createHash } from 'node:crypto'
import { isRecord } from '../../messages/define.ts'

export const isStr = (value: unknown, max: number): value is string =>
  typeof value === 'string' && value.length <= max

export const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) >= 0

const WEB = ['http:', 'https:']

export const webUrl = (url: unknown, protocols: readonly string[] = WEB): url is string =>
  isStr(url, 2048) && url.isWellFormed() && URL.canParse(url) && protocols.includes(new URL(url).protocol)

/** JSON in which equal values have equal texts. */
function stableStringify(value: unknown): string {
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
