import { STYLES } from '../../../ext/appearance/styles.ts'
import { isRecord, type Json } from '../../../messages/define.ts'
import { isStr, webUrl } from '../values.ts'

/** A value as it travels; nothing when it is no good. */
type Norm = (value: unknown) => Json | undefined

const MAX_FILTERING = 50 * 1024

const oneOf =
  (...allowed: Json[]): Norm =>
  value =>
    allowed.find(each => each === value)

const bool = oneOf(true, false)

const text =
  (max: number): Norm =>
  value =>
    isStr(value, max) ? value : undefined

function textList(value: unknown, length: number, max: number): string[] | undefined {
  if (!Array.isArray(value) || value.length > length) return undefined
  return value.every(each => isStr(each, max)) ? [...value] : undefined
}

function searchEngine(value: unknown): Json | undefined {
  if (!isRecord(value)) return undefined
  const { name, url } = value
  if (isStr(name, 40) && name !== '') return { name }
  return webUrl(url) ? { url } : undefined
}

function customBangs(value: unknown): Json | undefined {
  if (!Array.isArray(value) || value.length > 200) return undefined
  const bangs: Json[] = []
  for (const entry of value) {
    if (!isRecord(entry)) return undefined
    const { phrase, snippet, redirect } = entry
    if (!isStr(phrase, 40) || !isStr(snippet, 200) || !isStr(redirect, 2048)) return undefined
    // A bang opens its address as if the user had typed it, so none may bring a script or a local file.
    if (webUrl(redirect.replaceAll('%s', 'x'))) bangs.push({ phrase, snippet, redirect })
  }
  return bangs
}

function filtering(value: unknown): { [field: string]: Json } | undefined {
  if (!isRecord(value)) return undefined
  try {
    if (JSON.stringify(value).length > MAX_FILTERING) return undefined
  } catch {
    return undefined
  }
  const blockingLevel = oneOf(0, 1, 2)(value.blockingLevel)
  const contentTypes = textList(value.contentTypes, 20, 40)
  const exceptionDomains = textList(value.exceptionDomains, 2000, 253)
  return {
    ...(blockingLevel !== undefined && { blockingLevel }),
    ...(contentTypes && { contentTypes }),
    ...(exceptionDomains && { exceptionDomains }),
  }
}

function keyMap(value: unknown): Json | undefined {
  if (!isRecord(value)) return undefined
  const entries = Object.entries(value)
  if (entries.length > 200) return undefined
  const kept: [string, Json][] = []
  for (const [action, keys] of entries) {
    const combinations = isStr(keys, 100) ? keys : textList(keys, 5, 100)
    if (action.length > 100 || combinations === undefined) return undefined
    kept.push([action, combinations])
  }
  return Object.fromEntries(kept)
}

/** The only settings that travel, each with its check. */
export const SETTINGS = {
  darkMode: oneOf(-1, 0, 1, 2),
  corvStyle: oneOf(...STYLES.map(({ id }) => id)),
  siteTheme: bool,
  openTabsInForeground: bool,
  showDividerBetweenTabs: bool,
  enableAutoplay: bool,
  userscriptsEnabled: bool,
  PDFInvertColors: bool,
  searchEngine,
  customBangs,
  filtering,
  keyMap,
  startupTabOption: oneOf(1, 2, 3),
  newWindowOption: oneOf(1, 2, 3),
  customUserAgent: value => (value === null ? null : text(512)(value)),
  pdfDayTheme: text(40),
  pdfNightTheme: text(40),
} satisfies Record<string, Norm>

export const isSyncedSetting = (key: string): key is keyof typeof SETTINGS => Object.hasOwn(SETTINGS, key)

export const normSetting = (value: unknown, key: string): Json | undefined =>
  isSyncedSetting(key) ? SETTINGS[key](value) : undefined
