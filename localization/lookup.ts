import type { Language, Markup, Translations } from './language.ts'
import { languages } from './list.ts'

export const ENGLISH = 'en-US'

/** The language whose texts a code gets: the exact one, else its base language, else English. */
export function languageFor(code: string): Language {
  const named = (wanted?: string) => languages.find(({ identifier }) => identifier === wanted)
  return named(code) ?? named(code.split('-', 1)[0]) ?? named(ENGLISH)!
}

/** The first text that one of the sources has for the id; nothing when none of them knows it. */
export function findText(sources: readonly Translations[], id: string): string | Markup | undefined {
  for (const translations of sources) {
    const entry: unknown = Object.hasOwn(translations, id) && Reflect.get(translations, id)
    if (isText(entry)) return entry
  }
  return undefined
}

function isText(entry: unknown): entry is string | Markup {
  if (typeof entry === 'string') return entry !== ''
  return typeof entry === 'object' && entry !== null && 'unsafeHTML' in entry && entry.unsafeHTML !== null
}
