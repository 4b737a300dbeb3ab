import { agePatterns, LANGUAGES, TIME_UNIT, timesNear } from '../../ext/ages.ts'
import { CURRENCY } from '../../messages/watchers.ts'
import { oneLine } from './describe.ts'

/** A row is known by its words, but for those that are others tomorrow: its prices, dates and counts. */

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
    `\\d+\\.? (?:de )?${month}(?: (?:de )?\\d{4})?`,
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

const PRICE = new RegExp(String.raw`\p{Sc}|${CURRENCY} ?\d|\d[.,]?[-–]* ?${CURRENCY}`, 'u')
export const isPrice = (line: string): boolean => PRICE.test(line)

const STATES = [
  'active|inactive|on|off|(?:en|dis)abled|(?:on|off)line|running|stopped|paused|idle|healthy|free|busy|(?:un)?available',
  'booked|taken|reserved|open|closed|new|draft|published|pending|approved|rejected|accepted|declined|confirmed|cancell?ed',
  '(?:un)?paid|(?:un)?saved|(?:over)?due|refunded|sent|shipped|delivered|returned|(?:un)?read|merged|resolved|fixed|archived|blocked|ok|error',
  'to ?do|doing|done|in progress|in review|waiting|queued|completed?|finished|failed|passed|low|medium|high|urgent|critical',
  '(?:out of|in|low) stock|sold out|(?:on )?sale|used|refurbished|today|yesterday|tomorrow|just now|installed|follow(?:ing|s you)',
  'ausgebucht|ausverkauft|belegt|frei|(?:nicht )?verfügbar|offen|geschlossen|läuft|gestoppt|(?:un)?bezahlt|(?:in)?aktiv|fertig',
  'complet|épuisé|(?:in)?disponible|ouvert|fermé|payé|en cours|terminé|agotado|abierto|cerrado|pagado|(?:in)?activo',
  'esaurito|disponibile|aperto|chiuso|pagato|attivo|esgotado|disponível|aberto|fechado|pago|ativo',
  'uitverkocht|beschikbaar|gesloten|betaald|actief',
  'passing|failing|unhealthy|degraded|firing|crashed|building|deploy(?:ing|ed)|start(?:ing|ed)|stopping|restarting|succeeded|success|skipped|sync(?:ing|ed)',
  'admin(?:istrator)?|owner|editor|viewer|reviewer|member|guest|author|moderator|user|manager|maintainer',
]
const STATE = new RegExp(`^(?:${STATES.join('|')})$`, 'i')
/** What many things are for a while. */
export const isState = (line: string): boolean => STATE.test(line)

/** "Room 12", "web-1", "#12", "4711" and "10.0.0.1" are names, but "3 left", "from 12 €" and "4.5" are not. */
const isNumberedName = (line: string) =>
  /\p{Lu}|\p{L}[-_./]?\d|#\d/u.test(line) || (/(?<![(\d])\d{4}|\d\.\d+\.\d/.test(line) && !isPrice(line))

const MEASURE = String.raw`(?:[mk]?g|[mc]?l|[mc]m|oz|lbs?)(?!\p{L})`
const MEASURED = new RegExp(String.raw`\d ?${MEASURE}`, 'iu')
/** "500 g bag" is another thing than "250 g bag". */
export const isMeasured = (line: string): boolean => MEASURED.test(line)

/** What says only "500 g" or "12 months" is a part of the thing. */
const SIZE = new RegExp(
  String.raw`^\d+(?:[.,]\d+)? ?(?:${MEASURE}|months?|years?|rooms?|beds?|seats?)$`,
  'iu',
)

/** Whether a text says the same tomorrow, as far as its form tells. */
export const isLasting = (line: string): boolean =>
  /\d/.test(line) ? SIZE.test(line) || (isNumberedName(line) && !isDate(line)) : /\p{L}/u.test(line)

export const isName = (line: string): boolean => isLasting(line) && !isState(line)

/** "Cart (2)", or a price, means the same with another number. */
export const withoutCount = (text: string): string =>
  oneLine(text.replace(/\(\d[\d.,]*\)|\p{Sc}\s?\d[\d.,]*|\d[\d.,]*\s?\p{Sc}/gu, '')) || text

/** "3 comments", but not "room 12 is free" */
const COUNT = new RegExp(
  String.raw`(?<![\p{L}\d#_./-]|\p{L} )\d{1,3}(?:[.,]\d+)? (?!${MEASURE})\p{Ll}+(?!\p{L})`,
  'gu',
)

const withoutDates = (line: string) => line.replace(patterns().date, '').replace(patterns().passing, '')

const withoutWeekdays = (line: string) => line.replace(/\p{L}+/gu, word => (isWeekday(word) ? '' : word))

/** What a page's title says beside its dates, ages and prices. "24 passed" is another one than "3 failed". */
export const lastingTitle = (title: string): string =>
  withoutCount(oneLine(withoutWeekdays(withoutDates(title))))

/** "Paying… - Bank" tells of work, but a longer text was only cut short. */
export const isUnfinished = (title: string): boolean =>
  title.split(/ [-–—|·•:] /).some(part => /^.{1,24}(?:…|\.{3})$/.test(part))

/** What a text says beside its dates, ages, prices and counts: "bo, 3 hours ago" is still bo's tomorrow. */
export function withoutNews(line: string): string {
  if (SIZE.test(line)) return line
  const rest = withoutCount(oneLine(withoutDates(line).replace(COUNT, '')))
  return /\p{L}/u.test(rest) || isLasting(rest) ? rest : ''
}
