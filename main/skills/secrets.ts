import { ANYTHING, type SkillStep } from '../../messages/skills.ts'
import { isUnlikeText } from '../../messages/tabs/passwordFields.ts'
import { cleanStep, fieldName } from './steps.ts'

/** A shorter one stands in many a text by chance. */
const MIN_LENGTH = 3
/** A shorter one can also be a number of another thing: "123" in an address, or in a list of pages. */
const LONG = 8
/** By so many letters a secret is known where a page's text was cut off within it. */
const SURE_LENGTH = 12
/** A page shows a new key beside its "Copy". Those of many services tell what they are by how they begin. */
const NEW_KEY = /\b(?:[rs]k|gh[a-z]|glpat|xox[a-z]|whsec)[-_](?=[\w-]*\d)[\w-]{12,}/g
/** Stands for a letter of a secret. No text has it. */
const STRUCK = '\uFFFF'

/** A letter, or codes that stand for signs in an address. One within another has codes for its codes: "%2526". */
const LETTER_OR_CODES = /(?:%(?:25)*[\da-f]{2})+|[\p{L}\d]/giu

const decode = (codes: string) => Buffer.from(codes.replace(/%(?:25)*([\da-f]{2})/gi, '$1'), 'hex').toString()

/** The letters and digits of a text alone, and where each of them begins and ends. */
function lettersIn(text: string): { letters: string; places: { from: number; to: number }[] } {
  const found = [...text.matchAll(LETTER_OR_CODES)].flatMap(({ 0: written, index }) => {
    const letters = written.startsWith('%') ? (decode(written).match(/[\p{L}\d]/gu) ?? []) : [written]
    return letters.map(letter => ({
      letter: letter.toLowerCase()[0],
      place: { from: index, to: index + written.length },
    }))
  })
  return { letters: found.map(({ letter }) => letter).join(''), places: found.map(({ place }) => place) }
}

const lettersOf = (text: string) => lettersIn(text).letters

/** Who signs in as "admin", with that as the password, has it in many a text. */
const isTelling = (secret: string) =>
  lettersOf(secret).length >= MIN_LENGTH && (isUnlikeText(secret) || /\d/.test(secret))

/**
 * Leaves out secrets, which are given by their letters, also where they stand in groups, as "4111 1111", and each group on a
 * line of its own. The lines stay in their places.
 */
function strike(text: string, secrets: readonly string[]): string {
  const { letters, places } = lettersIn(text)
  let told = text
  const isWord = (first: number, last: number) =>
    places[first - 1]?.to !== places[first]!.from &&
    places[last + 1]?.from !== places[last]!.to &&
    !text.slice(places[first]!.from, places[last]!.to).includes('\n')
  for (const secret of secrets) {
    const sure = secret.slice(0, SURE_LENGTH)
    for (let at = letters.indexOf(sure); at >= 0; at = letters.indexOf(sure, at + 1)) {
      let end = at + sure.length
      while (end < letters.length && letters[end] === secret[end - at]) end++
      if (secret.length < LONG && !isWord(at, end - 1)) continue
      const { from } = places[at]!
      const { to } = places[end - 1]!
      told = told.slice(0, from) + told.slice(from, to).replace(/[^\n]/g, STRUCK) + told.slice(to)
    }
  }
  return told.replace(/\uFFFF(?:[^\p{L}\d\n]*\uFFFF)?/gu, ANYTHING).replace(NEW_KEY, ANYTHING)
}

/** By how they begin for their lengths. With 15 digits that tells them from the numbers of phones, which are checked alike. */
const LIKE_CARDS =
  /(?<![\d+])(?:3[47](?:[ .\u00a0-]?\d){13}|3[0689](?:[ .\u00a0-]?\d){12}|(?:2[2-7]|35|[4-6]\d)(?:[ .\u00a0-]?\d){14,17}?)(?!\d)/g

/** The last digit of a card's number checks the others. */
function isOfCard(number: string): boolean {
  const digits = [...number.replace(/\D/g, '')].reverse().map(Number)
  const sum = digits.reduce((all, digit, at) => all + (at % 2 === 0 ? digit : (digit * 2) % 9 || digit), 0)
  return sum % 10 === 0
}

/** Whatever the fields are called, in any language. */
function cardsTyped(steps: readonly SkillStep[]): string[] {
  const typed = steps.flatMap(step => (step.t === 'type' ? (step.value ?? '') : [])).join('\n')
  // Some forms have a field for each group.
  const joined = typed
    .replace(/(?<=^\d{4})\n(?=\d{4}$)/gm, ' ')
    .replace(/^(3\d{3})\n(\d{6})\n(\d{4,5})$/gm, '$1 $2 $3')
  return joined.match(LIKE_CARDS)?.filter(isOfCard) ?? []
}

/**
 * The steps of a recording without the passwords, codes and card numbers that were `entered` in its pages, however those
 * repeat them. A field that has got one is asked for at each run.
 */
export function withoutSecrets(steps: readonly SkillStep[], entered: Iterable<string>): SkillStep[] {
  const cards = cardsTyped(steps)
  const secrets = [...entered, ...cards].filter(isTelling).map(lettersOf)
  const long = secrets.filter(({ length }) => length >= LONG)
  const whole = [...secrets, ...cards.flatMap(card => card.split(/\D/))]
  const isSecret = (value: string) => whole.includes(lettersOf(value)) || strike(value, long) !== value

  const clean = (key: string, value: unknown) => {
    if (typeof value !== 'string') return value
    if (/^(?:css|id|name|href|thing|url|looks|value)$/.test(key)) return strike(value, long)
    if (key !== 'row' && key !== 'own') return strike(value, secrets)
    // A row is known by whole lines.
    const left = strike(value, long).split('\n')
    const lines = value.split('\n').map((line, at) => (line === left[at] ? line : ANYTHING))
    return strike(lines.join('\n'), secrets)
  }
  // Much of the page can be in `about`, which is neither kept nor shown.
  return steps.map(({ about, ...step }) => {
    const told = { ...JSON.parse(JSON.stringify(step), clean), ...(about && { about }) }
    const isAsked = step.t === 'type' && (step.sensitive || isSecret(step.value ?? ''))
    return isAsked ? cleanStep({ ...told, sensitive: true, param: fieldName(told.el) })! : told
  })
}
