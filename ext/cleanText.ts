/** The text form of a value from outside; empty for what has none. */
const textOf = (value: unknown): string =>
  value === null || value === undefined || typeof value === 'object' ? '' : String(value)

/** The first characters of a text. Half a character at the end would come back from a database as another one. */
export const cutText = (value: unknown, max: number): string => textOf(value).slice(0, max).toWellFormed()

export const oneLine = (text: string): string => text.replace(/\s+/g, ' ').trim()

export const withoutNumbers = (text: string): string => text.replace(/\d+/g, '')

/** A text of one line without space around it. Cleaning it again changes nothing. */
export const cleanText = (value: unknown, max: number): string =>
  cutText(
    textOf(value)
      .replace(/\p{Cc}/gu, ' ')
      .trim(),
    max,
  ).trimEnd()

/** Without the characters that would turn around what is written after the text. */
export const withoutTurns = (text: string): string => text.replace(/[\u202a-\u202e\u2066-\u2069]/g, '')

/** A name to show among other words: as `cleanText`, with a single blank between its own, and none of them turned. */
export const cleanWords = (value: unknown, max: number): string =>
  cleanText(withoutTurns(textOf(value)).replace(/[\p{Cc}\s]+/gu, ' '), max)
