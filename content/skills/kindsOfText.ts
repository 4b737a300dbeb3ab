import { oneLine } from './describe.ts'

/** A row is known by its words, but for those that are others tomorrow: its prices, dates and counts. */

const SHORT_MONTHS = 'jan|feb|mar|apr|may|jun|jul|aug|sept?|o[ck]t|nov|de[cz]'
const LANGUAGES = ['en', 'de', 'fr', 'es', 'it', 'pt', 'nl']
const TIMES = ['second', 'minute', 'hour', 'day', 'week', 'month', 'year'] as const
let known: RegExp | undefined

/** As the engine writes dates. */
function dateWords(): RegExp {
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
  const dates = [
    '(?<!\\p{L})up (?:\\d|about)',
    '\\d ?(?:[smhdwy]|mo|min) ago',
    `(?<!\\p{L})${month}\\.? \\d`,
    `\\d\\.? (?:de )?${month}`,
    ...ages,
  ]
  known = new RegExp(dates.join('|'), 'iu')
  return known
}

let weekdays: Set<string> | undefined

export function isWeekday(text: string): boolean {
  weekdays ??= new Set(
    LANGUAGES.flatMap(language =>
      (['short', 'long'] as const).flatMap(weekday => {
        const { format } = new Intl.DateTimeFormat(language, { weekday })
        return Array.from({ length: 7 }, (_, day) => format(new Date(2000, 0, day + 1)).toLowerCase())
      }),
    ),
  )
  return weekdays.has(text.toLowerCase())
}

/** "31 Dec", "December 31", "14:30" and "2 hours ago", also amid other words. */
export const isDate = (line: string): boolean =>
  dateWords().test(line) ||
  /\d:\d\d|\d{4}-\d\d-\d\d|\d\/\d\d?\/\d\d|(?<![\d.])\d\d?\.\d\d?\.(?:\d{2,4})?(?![\d.])/.test(line)
export const isPrice = (line: string): boolean => /\p{Sc}/u.test(line)

const STATES = [
  'active|inactive|on|off|(?:en|dis)abled|(?:on|off)line|running|stopped|paused|idle|healthy|free|busy|(?:un)?available',
  'booked|taken|reserved|open|closed|new|draft|published|pending|approved|rejected|accepted|declined|confirmed|cancell?ed',
  '(?:un)?paid|(?:over)?due|refunded|sent|shipped|delivered|returned|(?:un)?read|merged|resolved|fixed|archived|blocked|ok|error',
  'to ?do|doing|done|in progress|in review|waiting|queued|completed?|finished|failed|passed|low|medium|high|urgent|critical',
  '(?:out of|in|low) stock|sold out|(?:on )?sale|used|refurbished|today|yesterday|tomorrow|just now|installed|follow(?:ing|s you)',
  'admin(?:istrator)?|owner|editor|viewer|reviewer|member|guest|author|moderator|user|manager|maintainer',
]
const STATE = new RegExp(`^(?:${STATES.join('|')})$`, 'i')
/** What many things are for a while. */
export const isState = (line: string): boolean => STATE.test(line)

/** "Room 12", "web-1", "#12", "4711" and "10.0.0.1" are names, but "3 left", "from 12 €" and "4.5" are not. */
const isNumberedName = (line: string) =>
  /\p{Lu}|\p{L}[-_./]?\d|#\d/u.test(line) || (/\d{4}|\d\.\d+\.\d/.test(line) && !isPrice(line))

/** Whether a text says the same tomorrow, as far as its form tells. */
export const isLasting = (line: string): boolean =>
  /\d/.test(line) ? isNumberedName(line) && !isDate(line) : /\p{L}/u.test(line)

/** "Cart (2)", or a price, means the same with another number. */
export const withoutCount = (text: string): string =>
  oneLine(text.replace(/\(\d+\)|\p{Sc}\s?\d[\d.,]*|\d[\d.,]*\s?\p{Sc}/gu, '')) || text
