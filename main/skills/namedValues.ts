import { ANYTHING, type SkillStep } from '../../messages/skills.ts'
import { literal } from '../../platform/extensions/shared/matchPatterns.ts'
import { withTexts } from './steps.ts'
import { withName } from './told.ts'

/** "ann" has found "Anna Berg": another day, that is somebody else. */
export const goesOnFrom = (text: string, value: string) =>
  new RegExp(`(?<![\\p{L}\\d])${literal(value)}`, 'iu').test(text)

const wordsOf = (text: string) => text.toLowerCase().match(/\p{L}+|\d+/gu) ?? []

const asPhrase = (words: readonly string[]) => ` ${words.join(' ')} `

/**
 * Also puts the name where a page has cut the text anew, as it does where it colours code: three words in a row are the
 * user's, and so are those of a whole line. Some are left out there: what comes twice, and numbers.
 */
export function withoutParts(text: string, value: string, name: string): string {
  const sources = [value, ...value.split('\n')].flatMap(part => {
    const words = wordsOf(part)
    const worded = words.filter(word => !/\d/.test(word))
    return [words, worded].flatMap(each => [each, [...new Set(each)]].map(asPhrase))
  })
  const words = [...text.matchAll(new RegExp(`\\{${literal(name)}(?::\\d+)?\\}|\\p{L}+|\\d+`, 'gu'))]
  let told = ''
  let from = 0
  for (let at = 0; at < words.length; at++) {
    const phraseTo = (end: number) => asPhrase(words.slice(at, end).map(([word]) => word.toLowerCase()))
    let end = at
    // A long text is cut off within a word.
    while (end < words.length && sources.some(source => source.includes(phraseTo(end + 1).trimEnd()))) end++
    if (end - at < 2 || (end - at === 2 && !sources.includes(phraseTo(end)))) continue
    const last = words[end - 1]!
    told += `${text.slice(from, words[at]!.index)}{${name}}`
    from = last.index + last[0].length
    at = end - 1
  }
  return told + text.slice(from)
}

/** Puts "{Order number}" in place of a value that is asked at each run, and leaves out an address that holds it. */
export function withoutValue(step: SkillStep, value: string, name: string): SkillStep {
  const told = withTexts(step, text => withName(text, value, name))
  if (step.t === 'click' && told.t === 'click')
    for (const field of ['row', 'own', 'headings', 'group'] as const) {
      const lines = told.el[field]?.split('\n')
      const isTitle = field === 'headings' || field === 'group'
      const known = isTitle ? `{${name}}${ANYTHING}` : `{${name}}`
      if (lines) told.el[field] = lines.map(line => (goesOnFrom(line, value) ? known : line)).join('\n')
    }
  // "Edit" beside somebody else leads elsewhere.
  if (step.t === 'click' && told.t === 'click' && told.el.row !== step.el.row) {
    delete told.el.href
    delete told.el.thing
  }
  // Today, one of two with the name that is asked for can stand in the recorded place.
  if (step.t === 'click' && told.t === 'click' && told.el.text !== step.el.text) {
    delete told.el.css
    delete told.el.id
    if (!told.el.row) delete told.el.spot
  }
  const inAddress = encodeURIComponent(value).toLowerCase()
  const isIn = (address: string) => address.replaceAll('+', '%20').toLowerCase().includes(inAddress)
  // "/posts/my-new-plan"
  const phrase = asPhrase(wordsOf(value))
  const isNamedBy = (mark: string) => /\S \S/.test(phrase) && asPhrase(wordsOf(mark)).includes(phrase)
  for (const el of [...('el' in told ? [told.el] : []), ...(told.filled?.flat() ?? [])])
    for (const field of ['href', 'thing', 'id', 'css'] as const) {
      const mark = el[field] ?? ''
      const isAddress = field === 'href' || field === 'thing'
      if (isNamedBy(mark) || (isAddress && isIn(mark))) delete el[field]
    }
  return told
}
