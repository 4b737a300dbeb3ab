import { cleanText } from '../../../ext/cleanText.ts'
import { isColor } from '../../../ext/profiles/colors.ts'
import { isRecord, type Json } from '../../../messages/define.ts'
import type { ProfileLook } from '../../../messages/profiles.ts'
import { cleanName, isAvatarFile } from '../../profiles/entries.ts'
import { webUrl } from '../values.ts'

export interface ShortcutList {
  items: { [field: string]: Json; name: string; url: string; icon: string | null }[]
}

const MAX_SHORTCUTS = 24
const IS_SITE_ICON = /^ext\/corvella\/sites\/[a-z0-9._-]+\.(svg|png)$/

export function normProfile(value: unknown): ProfileLook | undefined {
  if (!isRecord(value)) return undefined
  const { color, avatar } = value
  const name = cleanName(value.name)
  if (!name || !isColor(color)) return undefined
  return { name, color: color.toLowerCase(), avatar: isAvatarFile(avatar) ? avatar : null }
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
    const { icon } = item
    items.set(url, { name, url, icon: typeof icon === 'string' && IS_SITE_ICON.test(icon) ? icon : null })
  }
  return { items: [...items.values()] }
}

export const normExtension = (value: unknown): { name: string } | undefined =>
  isRecord(value) ? { name: cleanText(value.name, 100) || 'Extension' } : undefined
