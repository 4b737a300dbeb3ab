import type { Markup, StringId, TextOf } from './language.ts'
import { enUS } from './languages/en-US.ts'
import { findText, type LanguageTable, languagesFor } from './lookup.ts'

export type { Language, Markup, StringId } from './language.ts'

/** In the order of the Settings page's language list, which is the order of the codes. */
export const languages: LanguageTable = Object.fromEntries(
  [enUS].map(language => [language.identifier, language]),
)

/** The interface language, such as "en-US"; also for the format of dates and numbers. */
export let userLanguage = 'en-US'

let sources = languagesFor(languages, userLanguage)

/** Called once, before the first text is looked up: the language stays until the program starts again. */
export function setLanguage(code: string): void {
  userLanguage = code || 'en-US'
  sources = languagesFor(languages, userLanguage)
}

export const getCurrentLanguage = (): string => userLanguage

/** Whether the texts are written from right to left. */
export const isRightToLeft = (): boolean => sources[0]?.rtl === true

/** The text for an id that only the running program knows, such as one in a page's markup. */
export const lookUp = (id: string): string | Markup | undefined => findText(sources, id)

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
  return text.replace(/%[a-z]/g, placeholder => String(remaining.get(placeholder)?.shift() ?? placeholder))
}
