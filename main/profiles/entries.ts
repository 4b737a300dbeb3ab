import { cleanWords } from '../../ext/cleanText.ts'
import { cleanColor, DEFAULT_COLOR } from '../../ext/profiles/colors.ts'
import { MAX_NAME } from '../../ext/profiles/names.ts'
import { isRecord } from '../../messages/define.ts'
import type { ProfileEntry } from '../../messages/profiles.ts'
import { isProfileId } from '../startup/profile.ts'

export interface Registry {
  /** The main profile first, the others in the order in which they were added. */
  profiles: ProfileEntry[]
}

const ADDRESS = /^[^\s@<>"'(),;:\\]{1,64}@[a-z0-9.-]{1,190}\.[a-z]{2,}$/i
const AVATAR_FILE = /^[a-z0-9][a-z0-9._-]{0,60}\.(png|jpe?g|webp|svg)$/i

export const isAddress = (value: unknown): value is string => typeof value === 'string' && ADDRESS.test(value)

export const isAvatarFile = (value: unknown): value is string =>
  typeof value === 'string' && AVATAR_FILE.test(value)

export const cleanName = (value: unknown): string => cleanWords(value, MAX_NAME)

/** A name that nobody chose. */
export const isDefaultName = (name: string): boolean => /^(Main|Profile \d+)$/.test(name)

/** Whatever breaks a rule gets its default; only an entry without a usable id is none. */
export function normalizeEntry(raw: unknown): ProfileEntry | null {
  return isRecord(raw) && isProfileId(raw.id) ? entryOf(raw.id, raw) : null
}

export function entryOf(id: string, fields: Record<string, unknown> = {}): ProfileEntry {
  const { name, color = DEFAULT_COLOR, avatar, email, createdAt } = fields
  const isDefault = id === 'default'
  return {
    id,
    name: cleanName(name) || (isDefault ? 'Main' : id),
    color: cleanColor(color),
    avatar: isAvatarFile(avatar) ? avatar : null,
    email: isAddress(email) ? email : null,
    createdAt: typeof createdAt === 'string' ? createdAt : new Date().toISOString(),
    isDefault,
  }
}

const defaultEntry = (): ProfileEntry => entryOf('default')

export function normalizeRegistry(data: unknown): Registry {
  const stored: unknown[] = isRecord(data) && Array.isArray(data.profiles) ? data.profiles : []
  const byId = new Map<string, ProfileEntry>()
  for (const entry of stored.map(normalizeEntry)) {
    if (entry && !byId.has(entry.id)) byId.set(entry.id, entry)
  }
  const main = byId.get('default') ?? defaultEntry()
  byId.delete('default')
  return { profiles: [main, ...byId.values()] }
}
