import { basename } from 'node:path'
import { isWebAddress } from '../../ext/addresses.ts'
import { isRecord } from '../../messages/define.ts'
import { type DownloadEntry, STATES } from '../../messages/downloads.ts'

export const MAX_ITEMS = 1000
const MAX_URL = 2048
const MAX_NAME = 300
const MAX_PATH = 4096
const MAX_MIME = 200
const MAX_LABEL = 60

/** Types that the system runs when they are opened. */
const RISKY = new Set(
  `exe bat cmd ps1 psm1 msi msp vbs vbe js jse wsf wsh lnk scr com pif hta cpl msc reg jar appref-ms
  desktop sh run appimage deb rpm command pkg`.split(/\s+/),
)

export interface DownloadRecord extends Omit<DownloadEntry, 'exists'> {
  /** Empty until the user has chosen a place. */
  path: string
  mime: string
}

export const isId = (id: unknown): id is string => typeof id === 'string' && /^[\da-f]{16}$/.test(id)

const text = (value: unknown, longest: number) => (typeof value === 'string' ? value.slice(0, longest) : '')
const count = (value: unknown) =>
  typeof value === 'number' && Number.isFinite(value) && value >= 0 ? Math.floor(value) : 0

/** The address as it is kept, and whether the download can be started again from that. */
export function urlOf(address: string): Pick<DownloadRecord, 'url' | 'retry'> {
  if (/^(data|blob):/i.test(address)) return { url: text(address.split(',', 1)[0], MAX_LABEL), retry: false }
  return { url: text(address, MAX_URL), retry: address.length <= MAX_URL && isWebAddress(address) }
}

/** Brings every field within its bounds; nothing for what is no record. */
export function cleanRecord(entry: unknown): DownloadRecord | undefined {
  if (!isRecord(entry) || !isId(entry.id) || typeof entry.path !== 'string') return undefined
  return {
    id: entry.id,
    name: text(entry.name, MAX_NAME) || text(basename(entry.path), MAX_NAME) || 'download',
    path: text(entry.path, MAX_PATH),
    url: text(entry.url, MAX_URL),
    retry: entry.retry === true,
    total: count(entry.total),
    received: count(entry.received),
    mime: text(entry.mime, MAX_MIME),
    startedAt: count(entry.startedAt),
    endedAt: count(entry.endedAt),
    state: STATES.find(state => state === entry.state) ?? 'interrupted',
  }
}

export function cleanRecords(entries: unknown[]): DownloadRecord[] {
  const byId = new Map<string, DownloadRecord>()
  for (const entry of entries.slice(0, MAX_ITEMS)) {
    const record = cleanRecord(entry)
    if (record && !byId.has(record.id)) byId.set(record.id, record)
  }
  return [...byId.values()]
}

export function extOf(path: string): string {
  // Windows runs "setup.exe. " as setup.exe.
  const name = basename(path).replace(/[. ]+$/, '')
  const dot = name.lastIndexOf('.')
  return dot > 0 ? name.slice(dot + 1).toLowerCase() : ''
}

export const isRisky = (path: string): boolean => RISKY.has(extOf(path))
