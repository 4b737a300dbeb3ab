import { namesDay } from '../../ext/passingTexts.ts'
import type { SkillStep } from '../../messages/skills.ts'
import { literal } from '../../platform/extensions/shared/matchPatterns.ts'
import { askedName, isCut } from './steps.ts'
import { asWord, fingerprint } from './told.ts'

/** A shorter value stands in many a text by chance. */
export const MIN_LENGTH = 3

interface Asked {
  name: string
  value: string
  /** What the page calls it: "Anna Berg" for "anna". */
  whole: string
}

/** Who knows somebody by a word may mean more by it. */
function wholeName(value: string, lines: readonly string[]): string {
  const line = lines.find(line => line.toLowerCase().startsWith(value.toLowerCase()))
  if (/[\s\d]/.test(value) || !line) return value
  return line.slice(0, value.length) + line.slice(value.length).match(/^\p{L}*(?: \p{Lu}[\p{L}-]+)*/u)![0]
}

/** All that is asked at each run, with what stood for it at the recording. */
export function readAsked(steps: readonly (SkillStep & { recorded: string })[]): Asked[] {
  const told = steps.flatMap(each => ('el' in each ? [each.el.text, each.el.row] : []))
  const lines = told.flatMap(text => text?.split('\n') ?? [])
  return steps.flatMap(step => {
    const name = askedName(step)
    const value = step.recorded
    return name && value ? { name, value, whole: wholeName(value, lines) } : []
  })
}

const NUMBER = /\d(?:[\d.,\s/-]*\d)?/g
const digitsOf = (number: string) => number.replace(/\D/g, '')

/** "1,250" is 1250, and so is "1,250.00". A shorter number is that of many a thing. */
export const numbersIn = (text: string): string[] =>
  (text.match(NUMBER) ?? [])
    .flatMap(number => [number, number.replace(/[.,]\d\d?$/, '')])
    .map(digitsOf)
    .filter(({ length }) => length >= MIN_LENGTH)

/** Whether a value is a number or an address, which leads to what has a name of its own. */
export const isKey = (value: string): boolean =>
  value.includes('@') || (numbersIn(value).length > 0 && (value.match(/\p{L}+/gu) ?? []).length < 2)

const GAP = '{}'
/** For a value with cents behind it: "Order 155.12" is not order 155. */
const AMOUNT_GAP = '{.}'

/** "Order {}" for a line that says a value as a whole. "jo.ann@shop.test" is not Ann's, and 1550 is not 155. */
export function withGaps(line: string, value: string): string {
  if (value === '') return line
  const whole = `(?<!\\p{L}[-._+]?|\\d[.,]?)${literal(value)}(?![-._+,@]?[\\p{L}\\d])`
  const left = line.replace(new RegExp(whole, 'giu'), GAP)
  if (value.length < MIN_LENGTH) return left
  return left.replace(NUMBER, number => {
    if (digitsOf(number) === value) return GAP
    return numbersIn(number).includes(value) ? AMOUNT_GAP : number
  })
}

export const saysWhole = (line: string, value: string): boolean => withGaps(line, value) !== line

/**
 * By these a text can speak of it: "Hi Anna" to "anna.berg@shop.test", or to Anna Berg. No word of "Lamp in the hall is
 * broken" is a name.
 */
function namesOf(whole: string): string[] {
  const isAddress = whole.includes('@')
  const words = whole.replace(/@.*/, '').match(/\p{L}{3,}/gu) ?? []
  if (isAddress || words.length === 1) return words
  const names = words.filter(word => /^\p{Lu}/u.test(word))
  return names.length * 2 > words.length ? names : []
}

/**
 * "Dear Anna Berg" is meant for the one who is asked for, and so is "Hi Anna". Only the agent knows what to write there. A
 * field of one line that holds nothing else has a value of its own: the sender can live in "Bern", too.
 */
export function withMentions(step: SkillStep, asked: readonly Asked[]): SkillStep {
  if (step.t !== 'type' || !step.value || isCut(step.value)) return step
  const text = step.value
  const isLine = step.el.tag === 'input'
  // "order" is none in "in order to", but "anna@shop.test" is Anna's.
  const names = text.match(/\S+@\S+|\p{Lu}\p{L}+/gu)?.join(' ') ?? ''
  const numbers = numbersIn(text)
  const mentioned = asked.filter(({ value, whole }) => {
    if (isLine && text.trim().toLowerCase() === value.toLowerCase()) return false
    const own = numbersIn(value)
    if (own.length > 0 && !value.includes('@'))
      return own.some(number => numbers.includes(number)) || namesDay(text, value)
    const isWhole = /\p{L}/u.test(value) && asWord(value, /\s/.test(value) ? 'iu' : 'u').test(text)
    return isWhole || namesOf(whole).some(name => asWord(name, 'iu').test(names))
  })
  const mentions = Object.fromEntries(mentioned.map(({ name, value }) => [name, fingerprint(value)]))
  return { ...step, ...(mentioned.length > 0 && { mentions }) }
}
