import type { Language, Markup } from './language.ts'

export type LanguageTable = Readonly<Record<string, Language>>

/** The languages that are asked for a text, in this order: the exact one, its base language, English. */
export function languagesFor(table: LanguageTable, code: string): Language[] {
  const [base = code] = code.split('-', 1)
  return [...new Set([code, base, 'en-US'])].filter(key => Object.hasOwn(table, key)).map(key => table[key]!)
}

/** The first text that one of the languages has for the id; nothing when none of them knows it. */
export function findText(languages: readonly Language[], id: string): string | Markup | undefined {
  for (const { translations } of languages) {
    const entry: unknown = Object.hasOwn(translations, id) && Reflect.get(translations, id)
    if (isText(entry)) return entry
  }
  return undefined
}

function isText(entry: unknown): entry is string | Markup {
  if (typeof entry === 'string') return entry !== ''
  return typeof entry === 'object' && entry !== null && 'unsafeHTML' in entry && entry.unsafeHTML !== null
}
