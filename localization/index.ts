import type { Markup, StringId, TextOf, Translations } from './language.ts'
import { translations as english } from './languages/en-US.ts'
import { ENGLISH, findText, languageFor } from './lookup.ts'

export type { Language, Markup, StringId, Translations } from './language.ts'
export { languages } from './list.ts'

/** The interface language, such as "de-AT"; also for the format of dates and numbers. */
export let userLanguage = ENGLISH

/** The texts of that language. Empty for English, the only one that is compiled in. */
export let userTranslations: Translations = {}

/** Called once, before the first text is looked up: the language stays until the program starts again. */
export function setLanguage(code: string, translations: Translations = {}): void {
  userLanguage = code || ENGLISH
  userTranslations = translations
}

/** Whether a code has texts of its own to load. */
export const isTranslated = (code: string): boolean => languageFor(code).identifier !== ENGLISH

/**
 * Sets the language with its texts, which the build has put into `languages/` of the app's folder.
 * When they can't be read this fails, and the texts are English.
 */
export async function loadLanguage(code: string, appFolder: URL): Promise<void> {
  setLanguage(code)
  if (!isTranslated(code)) return
  const file = new URL(`languages/${languageFor(code).identifier}.js`, appFolder)
  setLanguage(code, (await import(file.href)).translations)
}

/** The entry of the language list that is in use: "de" for "de-AT". */
export const getCurrentLanguage = (): string => languageFor(userLanguage).identifier

/** Whether the texts are written from right to left. */
export const isRightToLeft = (): boolean => languageFor(userLanguage).rtl === true

/** The text for an id that only the running program knows, such as one in a page's markup. */
export const lookUp = (id: string): string | Markup | undefined => findText([userTranslations, english], id)

/** The text in the user's language, else in its base language, else in English. */
export const l = <Id extends StringId>(id: Id): TextOf<Id> => lookUp(id) as TextOf<Id>

type Placeholder = '%h' | '%i' | '%l' | '%n' | '%p' | '%s' | '%t'
type Value = string | number

/**
 * Puts values in place of a text's placeholders. A list fills the occurrences of one placeholder in reading order:
 *
 *     fill(l('taskDescriptionThree'), { '%t': [first, second], '%n': 3 })
 *
 * All of it happens in a single pass, so a value that looks like a placeholder stays as it is.
 */
export function fill(
  text: string,
  values: Readonly<Partial<Record<Placeholder, Value | readonly Value[]>>>,
): string {
  const remaining = new Map(
    Object.entries(values).map(([placeholder, value]) => [placeholder, [value].flat()]),
  )
  return text.replace(/%[a-z]/g, placeholder => written(remaining.get(placeholder)?.shift() ?? placeholder))
}

/** Some languages have digits of their own. */
const written = (value: Value): string =>
  typeof value === 'number' ? value.toLocaleString(userLanguage, { useGrouping: false }) : value
