import { agePatterns, LANGUAGES, TIME_UNIT, timesNear } from './ages.ts'
import { oneLine } from './cleanText.ts'

/** What in a text is another tomorrow: its dates, ages, counts and prices. */

const SHORT_MONTHS = 'jan|feb|mar|apr|may|jun|jul|aug|sept?|o[ck]t|nov|de[cz]'

const days = (weekday: 'short' | 'long') =>
  LANGUAGES.flatMap(language => {
    const { format } = new Intl.DateTimeFormat(language, { weekday })
    return Array.from({ length: 7 }, (_, day) => format(new Date(2000, 0, day + 1)).toLowerCase())
  })

const GREETINGS = [
  'good (?:morning|afternoon|evening)|guten (?:morgen|tag|abend)|bonjour|bonsoir|buon(?:giorno|asera)',
  'buen[oa]s (?:días|tardes|noches)|bom dia|boa (?:tarde|noite)|goede(?:morgen|middag|navond)',
].join('|')

function readPatterns() {
  const months = LANGUAGES.flatMap(language => {
    const { format } = new Intl.DateTimeFormat(language, { month: 'long' })
    return Array.from({ length: 12 }, (_, month) => format(new Date(2000, month)))
  })
  const near = [-1, 0, 1].flatMap(days => timesNear(days, 'day'))
  near.push(...timesNear(-1, 'week'), ...timesNear(-1, 'month'))
  const weekdays = [...days('long'), ...days('short')]
  const month = `(?<!\\p{L})(?:${[SHORT_MONTHS, ...months].join('|')})(?!\\p{L})\\.?`
  const dates = [
    ...agePatterns(),
    `${month} \\d+(?:, \\d{4})?`,
    `\\d+(?:\\.|st|nd|rd|th)? (?:de |of )?${month}(?: (?:de )?\\d{4})?`,
    '(?<!\\p{L})(?:week|kw|woche|semaine|semana|settimana) \\d\\d?(?!\\d)',
    '\\d+:\\d\\d(?::\\d\\d)?(?: ?[ap]m)?',
    '\\d{4}-\\d\\d-\\d\\d',
    '\\d+/\\d\\d?/\\d\\d+',
    '(?<![\\d.])\\d\\d?\\.\\d\\d?\\.(?:\\d{2,4})?(?![\\d.])',
  ]
  const passing = [
    `(?<!\\p{L})(?:${[GREETINGS, 'just now', ...near].join('|')})(?!\\p{L})`,
    `(?<![\\p{L}\\d.,])\\d+(?:[.,]\\d+)? ?(?:%|°\\p{L}?|${TIME_UNIT})`,
  ]
  return {
    weekdays: new Set(weekdays),
    date: new RegExp(`(?:(?<!\\p{L})(?:${weekdays.join('|')})\\.?,? )?(?:${dates.join('|')})`, 'giu'),
    month: new RegExp(`^(?:\\p{L}+: )?${month}(?:,? (?:de )?(?:\\d{4}|[’']\\d\\d))?[^\\p{L}\\d]*$`, 'iu'),
    passing: new RegExp(passing.join('|'), 'giu'),
  }
}

let known: ReturnType<typeof readPatterns> | undefined
/** Most pages never need them. */
const patterns = () => (known ??= readPatterns())

export const isWeekday = (text: string): boolean => patterns().weekdays.has(text.toLowerCase())

/** "31 Dec", "December 31", "14:30" and "2 hours ago", also amid other words. */
export const isDate = (line: string): boolean => line.search(patterns().date) >= 0

/** "December", "Dec ’26" and "Month: December 2026", but not "Dec 30". */
export const isMonth = (line: string): boolean => patterns().month.test(line)

const DAY = 24 * 60 * 60 * 1000

/** Whether a text speaks of a date such as "2026-05-03" in other words: "May 3", "Sunday" or "tomorrow". */
export function namesDay(text: string, date: string): boolean {
  const day = /^\d{4}-\d\d-\d\d$/.test(date) ? new Date(date) : undefined
  if (!day || Number.isNaN(day.getTime())) return false
  const now = new Date()
  const today = Date.UTC(now.getFullYear(), now.getMonth(), now.getDate())
  const weekdays = LANGUAGES.map(language =>
    day.toLocaleDateString(language, { weekday: 'long', timeZone: 'UTC' }),
  )
  const names = [...weekdays, ...timesNear((day.getTime() - today) / DAY, 'day')]
  const hasDay = (found: string) =>
    !found.includes(':') && found.match(/\d+/g)?.some(number => Number(number) === day.getUTCDate())
  return (
    new RegExp(`(?<!\\p{L})(?:${names.join('|')})(?!\\p{L})`, 'iu').test(text) ||
    (text.match(patterns().date)?.some(hasDay) ?? false)
  )
}

export const withoutDates = (line: string): string =>
  line.replace(patterns().date, '').replace(patterns().passing, '')

/** "Cart (2)", or a price, means the same with another number. */
export const withoutCount = (text: string): string =>
  oneLine(text.replace(/\(\d[\d.,]*\)|\p{Sc}\s?\d[\d.,]*|\d(?:[\d.,]*\d)?\s?\p{Sc}/gu, '')) || text
