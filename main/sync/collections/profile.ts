import { cleanText, cleanWords } from '../../../ext/cleanText.ts'
import { isRecord, type Json } from '../../../messages/define.ts'
import type { ProfileLook } from '../../../messages/profiles.ts'
import { webUrl } from '../values.ts'

export interface ShortcutList {
  items: { [field: string]: Json; name: string; url: string; icon: string | null }[]
}

const MAX_SHORTCUTS = 24
const IS_AVATAR = /^[a-z0-9][a-z0-9._-]{0,60}\.(png|jpe?g|webp|svg)$/i
const IS_SITE_ICON = /^ext\/corvella\/sites\/[a-z0-9._-]+\.(svg|png)$/

const textLike = (value: unknown, pattern: RegExp): string | null =>
  typeof value === 'string' && pattern.test(value) ? value : null

export function normProfile(value: unknown): ProfileLook | undefined {
  if (!isRecord(value)) return undefined
  const name = cleanWords(value.name, 40)
  const color = textLike(value.color, /^#[0-9a-f]{6}$/i)
  if (!name || !color) return undefined
  return { name, color: color.toLowerCase(), avatar: textLike(value.avatar, IS_AVATAR) }
}

export function normShortcuts(value: unknown): ShortcutList | undefined {
  if (!isRecord(value) || !Array.isArray(value.items)) return undefined
  const items = new Map<string, ShortcutList['items'][number]>()
  for (const item of value.items) {
    if (items.size === MAX_SHORTCUTS) break
    if (!isRecord(item) || typeof item.url !== 'string') continue
    const name = cleanText(item.name, 40)
    const url = item.url.trim()
    if (!name || !webUrl(url) || items.has(url)) continue
    items.set(url, { name, url, icon: textLike(item.icon, IS_SITE_ICON) })
  }
  return { items: [...items.values()] }
}

export const normExtension = (value: unknown): { name: string } | undefined =>
  isRecord(value) ? { name: cleanText(value.name, 100) || 'Extension' } : undefined
