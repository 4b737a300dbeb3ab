import { setImmediate as nextTurn } from 'node:timers/promises'
import { isRecord } from '../../messages/define.ts'
import { asRecord, asText } from '../util/json.ts'
import type { StoredShadow } from './context.ts'
import type { Shadow, ShadowEntry, StoreState, Unanswered } from './records.ts'

/**
 * How a shadow lies on the disk: lines that are encrypted one by one, since a history has tens of thousands of entries
 * and every page waits while they are computed. The first line tells what belongs to all.
 */

const LINE_ENTRIES = 400

type StoredEntry = [m: number, hash: string, deleted: 0 | 1, seen: 0 | 1, extra: number, isUnconfirmed?: 1]

function toStored({ m, hash, deleted, seen, extra, isUnconfirmed }: ShadowEntry): StoredEntry {
  const entry: StoredEntry = [m, hash, deleted ? 1 : 0, seen ? 1 : 0, extra]
  if (isUnconfirmed) entry.push(1)
  return entry
}

function fromStored(entry: unknown): ShadowEntry | undefined {
  if (!Array.isArray(entry) || entry.length < 4 || !Number.isFinite(entry[0])) return undefined
  const [m, hash, deleted, seen, extra, isUnconfirmed] = entry
  return {
    m,
    hash: asText(hash),
    deleted: Boolean(deleted),
    seen: Boolean(seen),
    extra: Number(extra) || 0,
    ...(isUnconfirmed && { isUnconfirmed: true }),
  }
}

function storeFrom(value: unknown): StoreState | null {
  const { id, changes, forgotUntil } = asRecord(value)
  if (typeof id !== 'string' || typeof changes !== 'number') return null
  return { id, changes, ...(typeof forgotUntil === 'number' && { forgotUntil }) }
}

export async function shadowToFile(
  { items, unanswered, store }: StoredShadow,
  encrypt: (text: string) => Promise<string>,
): Promise<Buffer> {
  const lines: Buffer[] = []
  const addLine = async (part: object) => {
    lines.push(Buffer.from(`${lines.length > 0 ? '\n' : ''}${await encrypt(JSON.stringify(part))}`))
    await nextTurn()
  }
  let entries: [key: string, entry: StoredEntry][] = []
  const addEntries = async () => {
    await addLine({ items: Object.fromEntries(entries) })
    entries = []
  }
  await addLine({ v: 2, size: items.size, store, items: {} })
  for (const [key, entry] of items) {
    entries.push([key, toStored(entry)])
    if (entries.length === LINE_ENTRIES) await addEntries()
  }
  if (entries.length > 0) await addEntries()
  if (unanswered.size > 0) await addLine({ items: {}, unanswered: [...unanswered] })
  return Buffer.concat(lines)
}

/** Fails, or gives nothing, when a part is missing or damaged. */
export async function shadowFromFile(
  text: string,
  decrypt: (text: string) => Promise<string>,
): Promise<StoredShadow | undefined> {
  const items: Shadow = new Map()
  let unanswered: Unanswered = new Map()
  let store: StoreState | null = null
  let missing = 0
  for (const line of text.split('\n')) {
    const part: unknown = JSON.parse(await decrypt(line))
    if (!isRecord(part) || !isRecord(part.items)) return undefined
    const entries = Object.entries(part.items)
    if (typeof part.size === 'number') missing = part.size
    missing -= entries.length
    store ??= storeFrom(part.store)
    if (Array.isArray(part.unanswered)) unanswered = new Map(part.unanswered)
    for (const [key, stored] of entries) {
      const entry = fromStored(stored)
      if (entry) items.set(key, entry)
    }
    await nextTurn()
  }
  return missing > 0 ? undefined : { items, unanswered, store }
}
