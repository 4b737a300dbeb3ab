import { cleanText } from '../../ext/cleanText.ts'
import type { Json } from '../../messages/define.ts'
import { settings } from '../util/settings/settings.ts'

/** A tile of the new tab page. */
export type Shortcut = {
  name: string
  url: string
  /** A picture that comes with the browser. */
  icon: string | null
}

export const MAX_SHORTCUTS = 24
export const MAX_NAME_LENGTH = 40
export const MAX_URL_LENGTH = 2048

const ICON_FOLDER = 'ext/corvella/sites/'
const iconPath = /^ext\/corvella\/sites\/[a-z0-9._-]+\.(?:svg|png)$/

const BUILT_IN: readonly Shortcut[] = [
  ['GitHub', 'https://github.com/', 'github.svg'],
  ['MDN', 'https://developer.mozilla.org/', 'mdn.svg'],
  ['Stack Overflow', 'https://stackoverflow.com/', 'stackoverflow.svg'],
  ['npm', 'https://www.npmjs.com/', 'npm.svg'],
  ['YouTube', 'https://www.youtube.com/', 'youtube.svg'],
].map(([name = '', url = '', icon]) => ({ name, url, icon: ICON_FOLDER + icon }))

export const isShortcutAddress = (url: string): boolean =>
  url.length <= MAX_URL_LENGTH && /^https?:$/.test(URL.parse(url)?.protocol ?? '')

const text = (value: Json | undefined): string => String(value ?? '')

function cleanEntry(entry: Json): Shortcut | undefined {
  if (typeof entry !== 'object' || entry === null || Array.isArray(entry)) return undefined
  const name = cleanText(entry.name, MAX_NAME_LENGTH)
  const url = text(entry.url).trim()
  const icon = text(entry.icon)
  if (!name || !isShortcutAddress(url)) return undefined
  return { name, url, icon: iconPath.test(icon) ? icon : null }
}

/** What of a stored list can be shown: files and other computers write it too. */
export function cleanShortcuts(list: Json | undefined): Shortcut[] {
  const kept = new Map<string, Shortcut>()
  for (const entry of Array.isArray(list) ? list : []) {
    const shortcut = cleanEntry(entry)
    if (shortcut && !kept.has(shortcut.url)) kept.set(shortcut.url, shortcut)
    if (kept.size === MAX_SHORTCUTS) break
  }
  return [...kept.values()]
}

/** The user's sites; until the first change of the list, those that the browser proposes. */
export function getShortcuts(): Shortcut[] {
  const stored = settings.get('ntpShortcuts')
  return Array.isArray(stored) ? cleanShortcuts(stored) : [...BUILT_IN]
}

export function saveShortcuts(list: Shortcut[]): void {
  settings.set('ntpShortcuts', cleanShortcuts(list))
}
