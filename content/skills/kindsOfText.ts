/** A row of a list is known by what lasts of its texts: these tell which do. */

const SHORT_MONTHS = 'jan|feb|mar|apr|may|jun|jul|aug|sept?|o[ck]t|nov|de[cz]'
const LANGUAGES = ['en', 'de', 'fr', 'es', 'it', 'pt', 'nl']
let known: { day: RegExp; month: RegExp } | undefined

function calendarWords() {
  if (known) return known
  const all = LANGUAGES.flatMap(language => {
    const { format } = new Intl.DateTimeFormat(language, { month: 'long' })
    return Array.from({ length: 12 }, (_, month) => format(new Date(2000, month)))
  })
  const month = `(?:${[SHORT_MONTHS, ...all].join('|')})(?!\\p{L})`
  known = {
    day: new RegExp(`(?<!\\p{L})${month}\\.? \\d|\\d\\.? (?:de )?${month}`, 'iu'),
    month: new RegExp(`^${month}\\.?(?:,? (?:de )?\\d{4})?$`, 'iu'),
  }
  return known
}

/** "31 Dec" and "December 31", also amid other words. */
const hasDay = (line: string) => calendarWords().day.test(line)
/** "December" and "Dec 2026" */
export const isMonth = (line: string): boolean => calendarWords().month.test(line)

export const isDate = (line: string): boolean =>
  hasDay(line) || /\d:\d\d|\d{4}-\d\d-\d\d|(?<![\d.])\d\d?\.\d\d?\.(?:\d{2,4})?(?![\d.])/.test(line)
export const isPrice = (line: string): boolean => /\p{Sc}/u.test(line)
const STATES = [
  'active|inactive|on|off|(?:en|dis)abled|(?:on|off)line|running|stopped|paused|idle|healthy|free|busy|(?:un)?available',
  'booked|taken|reserved|open|closed|new|draft|published|pending|approved|rejected|accepted|declined|confirmed|cancell?ed',
  '(?:un)?paid|(?:over)?due|refunded|sent|shipped|delivered|returned|(?:un)?read|merged|resolved|fixed|archived|blocked|ok|error',
  'to ?do|doing|done|in progress|in review|waiting|queued|completed?|finished|failed|passed|low|medium|high|urgent|critical',
  '(?:out of|in|low) stock|sold out|(?:on )?sale|used|refurbished|today|yesterday|tomorrow|installed|follow(?:ing|s you)',
  'admin(?:istrator)?|owner|editor|viewer|reviewer|member|guest|author|moderator|user|manager|maintainer',
]
const STATE = new RegExp(`^(?:${STATES.join('|')})$`, 'i')
/** What many things are for a while. */
export const isState = (line: string): boolean => STATE.test(line)
/** What a button of the page as a whole says. Around it stand greetings and news. */
export const isPagesOwn = (words: string): boolean =>
  /^(?:(?:sign|log|check|clock) ?in|check ?out|search|reload|refresh|export|print|(?:check|back up) now)$/i.test(
    words,
  )
/** "Download" beside "v2.3.1" gets the newest version, whichever that is. */
export const isNewest = (line: string, words: string): boolean =>
  /^v?\d+(?:\.\d+)+$/i.test(line) && /^(?:download|install|update)\b/i.test(words)
/** "3 selected", "Inbox (3)", "Worked: 7 h" and "21 °C". */
export const isCount = (line: string): boolean =>
  /^\d{1,3} \p{Ll}|\(\d+\)|\d ?°|: .*(?<!\d)\d{1,3}(?!\d)/u.test(line)
/** A short number can be the row's place in the list. An address of a computer has several. */
export const isName = (line: string): boolean =>
  /\p{L}|\d{4}|\d\.\d+\.\d/u.test(line) && ![isPrice, isDate, isState, isCount].some(isOther => isOther(line))
/** "12 left" or "3 days ago" says something else tomorrow. */
export const isLasting = (line: string): boolean => isName(line) && !/(?<!\d)\d{1,3}\s?\p{L}/u.test(line)
