import { oneLine } from '../../ext/cleanText.ts'
import { CURRENCY } from '../../ext/currency.ts'
import { isDate, withoutCount, withoutDates } from '../../ext/passingTexts.ts'

/** A row is known by its words, but for those that are others tomorrow: its prices, dates and counts. */

const PRICE = new RegExp(String.raw`\p{Sc}|${CURRENCY} ?\d|\d[.,]?[-–]* ?${CURRENCY}`, 'u')
export const isPrice = (line: string): boolean => PRICE.test(line)

const STATES = [
  'active|inactive|on|off|(?:en|dis)abled|(?:on|off)line|running|stopped|paused|idle|healthy|free|busy|(?:un)?available',
  'booked|taken|reserved|open|closed|new|draft|published|pending|approved|rejected|accepted|declined|confirmed|cancell?ed',
  '(?:un)?paid|(?:un)?saved|(?:over)?due|refunded|(?:un)?fulfilled|processing|packed|on hold|in transit|sent|shipped|delivered|returned|(?:un)?read|merged|resolved|fixed|archived|blocked|ok|error',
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

/** "3 comments", but not "room 12 is free" */
const COUNT = new RegExp(
  String.raw`(?<![\p{L}\d#_./-]|\p{L} )\d{1,3}(?:[.,]\d+)? (?!${MEASURE})\p{Ll}+(?!\p{L})`,
  'gu',
)

/** What a text says beside its dates, ages, prices and counts: "bo, 3 hours ago" is still bo's tomorrow. */
export function withoutNews(line: string): string {
  if (SIZE.test(line)) return line
  const rest = withoutCount(oneLine(withoutDates(line).replace(COUNT, '')))
  return /\p{L}/u.test(rest) || isLasting(rest) ? rest : ''
}
