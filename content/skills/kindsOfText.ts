import { oneLine } from './describe.ts'

/** A row is known by its words, but for those that are others tomorrow: its prices, dates and counts. */

const SHORT_MONTHS = 'jan|feb|mar|apr|may|jun|jul|aug|sept?|o[ck]t|nov|de[cz]'
const LANGUAGES = ['en', 'de', 'fr', 'es', 'it', 'pt', 'nl']
const TIMES = ['second', 'minute', 'hour', 'day', 'week', 'month', 'year'] as const
let known: { date: RegExp; month: RegExp } | undefined

/** As the engine writes dates. */
function calendarWords() {
  if (known) return known
  const months = LANGUAGES.flatMap(language => {
    const { format } = new Intl.DateTimeFormat(language, { month: 'long' })
    return Array.from({ length: 12 }, (_, month) => format(new Date(2000, month)))
  })
  const ages = LANGUAGES.flatMap(language => {
    const age = new Intl.RelativeTimeFormat(language)
    return [1, 2].flatMap(count => TIMES.map(time => age.format(-count, time).replace(/\d/, '\\d+')))
  })
  const month = `(?:${[SHORT_MONTHS, ...months].join('|')})(?!\\p{L})`
  const dates = [`(?<!\\p{L})${month}\\.? \\d`, `\\d\\.? (?:de )?${month}`, ...ages]
  known = {
    date: new RegExp(dates.join('|'), 'iu'),
    month: new RegExp(`^(?:\\d{4} )?${month}\\.?(?:,? (?:de )?\\d{4})?$`, 'iu'),
  }
  return known
}

/** "December" and "Dec 2026 ▾", in any language with its year, and "12/2026" */
export function isMonth(line: string): boolean {
  const said = line.replace(/^[^\p{L}\p{N}]+|[^\p{L}\p{N}]+$/gu, '')
  return (
    calendarWords().month.test(said) ||
    /^(?:\p{L}+\.?|\d\d?)(?:[ .]| ?\/ ?)\d{4}$|^\d{4}\D\d\d?\D?$/u.test(said)
  )
}
/** "31 Dec", "December 31", "14:30" and "2 hours ago", also amid other words. */
export const isDate = (line: string): boolean =>
  calendarWords().date.test(line) ||
  /\d:\d\d|\d{4}-\d\d-\d\d|\d\/\d\d?\/\d\d|(?<![\d.])\d\d?\.\d\d?\.(?:\d{2,4})?(?![\d.])/.test(line)
export const isPrice = (line: string): boolean => /\p{Sc}/u.test(line)

/** "Room 12", "web-1", "#12", "4711" and "10.0.0.1" are names, but "3 left", "from 12 €" and "4.5" are not. */
const isNumberedName = (line: string) =>
  /\p{Lu}|\p{L}[-_./]?\d|#\d/u.test(line) || (/\d{4}|\d\.\d+\.\d/.test(line) && !isPrice(line))

/** Whether a text says the same tomorrow, as far as its form tells. */
export const isLasting = (line: string): boolean =>
  /\d/.test(line) ? isNumberedName(line) && !isDate(line) : /\p{L}/u.test(line)

/** "Cart (2)", or a price, means the same with another number. */
export const withoutCount = (text: string): string =>
  oneLine(text.replace(/\(\d+\)|\p{Sc}\s?\d[\d.,]*|\d[\d.,]*\s?\p{Sc}/gu, '')) || text
