import { createHash } from 'node:crypto'
import { isWeekday, withoutCount, withoutDates } from '../../ext/passingTexts.ts'
import type { PageDialog, Peers, SkillStep, SkillValues } from '../../messages/skills.ts'
import { literal } from '../../platform/extensions/shared/matchPatterns.ts'
import { linesOfValue } from './steps.ts'

/** How much of a dialog with several buttons is there again when a cart or a board has others today. */
const MOST = 0.75
/** How much of a list is the same while the page itself has it, and no search brings it. */
const SAME = 0.7
const FAILURE = /[❌✗✘✖✕⛔🚫🛑🟥🔴⚠❗💥👎]/u
/** "34 %", "HTTP 503" */
const INCOMPLETE = /(?<![\d.,])\d\d?(?:[.,]\d+)? ?%|(?:http|status|response|code|error)\W{0,3}[45]\d\d(?!\d)/i
/** "14 of 230", "2/5" */
const SHARE = /(\d+) ?(?:\/|of|von|de|sur|di|van) ?(\d+)/g

const isShort = (text: string) =>
  [...text.matchAll(SHARE)].some(([, part, whole]) => Number(part) < Number(whole))

/** Not as a part of a longer word or number, such as "1,250". */
export const asWord = (text: string, flags: string): RegExp =>
  new RegExp(`(?<![\\p{L}\\d]|\\d[.,])${literal(text)}(?![\\p{L}\\d]|[.,]\\d)`, flags)

/** Puts "{Order number}" in place of a value that is asked at each run, in whatever letters a page writes it. */
export const withName = (text: string, value: string, name: string): string =>
  text.replace(asWord(value, 'giu'), () => `{${name}}`)

/** The words of a text without what it counts or names today. "0 failed" is no count. */
function lastingWords(text: string): string[] {
  const words = withoutCount(withoutDates(text))
    .toLowerCase()
    .replace(/(?<![\w.,:/-])0(?![\w:/-]|[.,]\d)/g, 'zero')
    // "entries" and "entry"
    .replace(/[\w.,:/-]*\d[\w.,:/-]*((?: \p{L}+){0,2})/gu, (_all, counted: string) =>
      counted.replace(/(\p{L}{2,}?)(?:ies|y|es|en|er|[sne])+(?!\p{L})/gu, '$1'),
    )
    .match(/\p{L}+/gu)
  return words?.filter(word => !isWeekday(word)) ?? []
}

/** By this a skill knows a text again, and nobody can read it in the skill's file: a page may show a new key. */
export const fingerprint = (text: string): string =>
  createHash('sha256').update(text).digest('base64url').slice(0, 16)

/** Whether anything else is asked for today than at the recording. */
export const isAnother = (traces: Record<string, string> = {}, params: SkillValues): boolean =>
  Object.entries(traces).some(([name, trace]) => fingerprint(params[name] ?? '') !== trace)

/** Whether a list is that of the recording, if with a thing more or less. `before` has only traces of its names. */
export function areSame(before: Peers, now: Peers): boolean {
  const known = [...new Set(before.names)]
  const names = [...new Set(now.names.map(fingerprint))]
  const shared = known.filter(name => names.includes(name))
  const isInOrder = names.filter(name => shared.includes(name)).every((name, at) => name === shared[at])
  // Also a whole menu can stand lower, below a notice of today.
  const isWhole = shared.length > 1 && shared.length === known.length && shared.length === names.length
  return (
    (isWhole || before.list === now.list) &&
    isInOrder &&
    shared.length >= new Set([...known, ...names]).size * SAME &&
    (now.isMarked || !before.isMarked) &&
    (now.isOnly || !before.isOnly) &&
    (before.isFruitless || !now.isFruitless)
  )
}

/**
 * By this a skill knows again what a page says, whatever that counts today. `values` are those that were asked for.
 */
export function traceOf(text: string, values: AskedValues): string {
  // A site can call what was written by its first line.
  const said = values.flatMap(([name, value]) => {
    const [first] = linesOfValue([name, value])
    return [[name, value], ...(first ? [[name, first[1]]] : [])] as [string, string][]
  })
  const named = said.reduce(
    (told, [name, value]) => (/\D/.test(value) ? withName(told, value, name) : told),
    text,
  )
  const kind = [FAILURE, INCOMPLETE].map(pattern => pattern.test(text))
  return fingerprint(JSON.stringify([lastingWords(named), kind, isShort(text)]))
}

export type AskedValues = readonly [name: string, value: string][]

/** Of each of a dialog's buttons. */
export const traceAnswers = (answers: string, values: AskedValues): string =>
  answers
    .split('|')
    .map(answer => traceOf(answer, values))
    .join('|')

/** "Paying… - Bank" tells of work, but a longer text was only cut short. */
export const isUnfinished = (title: string): boolean =>
  title.split(/ [-–—|·•:] /).some(part => /^.{1,24}(?:…|\.{3})$/.test(part))

/** What the page tells beside what it told after the same step at the recording. */
export class Told {
  readonly news: string[] = []
  readonly #steps: readonly SkillStep[]
  readonly #values: AskedValues
  #step: SkillStep | undefined
  /** The latest news since the step. */
  latest: string | undefined
  /** Whether something of what it told then has come again. */
  #isConfirmed = false

  constructor(steps: readonly SkillStep[], values: SkillValues) {
    this.#steps = steps
    this.#values = Object.entries(values)
  }

  begin(step: SkillStep): void {
    this.#step = step
    this.#isConfirmed = false
    this.latest = undefined
  }

  #isUsual(text: string): boolean {
    return this.#step?.says?.includes(traceOf(text, this.#values)) ?? false
  }

  /** What stands in the page is no news, but can tell that the step has worked. */
  confirm(notices: readonly string[]): void {
    this.#isConfirmed ||= notices.some(text => this.#isUsual(text))
  }

  /** True when it is news. */
  hear(text: string): boolean {
    const isKnown = this.#isUsual(text)
    if (isKnown) this.#isConfirmed = true
    else this.latest = text
    return !isKnown
  }

  /**
   * What may stand for the refusal of a step: a notice that the page still `shows`, whatever else it told, as "Saving" has
   * made way for "Saved". The recording can have noted a usual one on the next step.
   */
  refusal(shows: readonly string[] = []): string | undefined {
    const heard = this.latest === undefined || this.#isConfirmed ? shows : [...shows, this.latest]
    return heard.find(text => {
      const trace = traceOf(text, this.#values)
      return !this.#steps.some(({ says }) => says?.includes(trace))
    })
  }

  /** Whether the page should have told that the step has worked. */
  get lacksWord(): boolean {
    return this.#step?.says !== undefined && !this.#isConfirmed
  }

  /** Whether a dialog stayed at the recording, too. By one button alone, "OK" would also know "OK" and "Cancel". */
  isUsualDialog({ answers }: Pick<PageDialog, 'answers'>): boolean {
    const shown = answers.split('|')
    // Older skills have what the buttons said.
    const known = [...shown, ...traceAnswers(answers, this.#values).split('|')]
    const isKnown = (left: string) => {
      const recorded = left.split('|')
      const kept = recorded.filter(answer => known.includes(answer)).length
      const isWhole = kept === recorded.length && kept === shown.length
      return isWhole || (recorded.length > 1 && kept >= recorded.length * MOST)
    }
    return this.#step?.leaves?.some(isKnown) ?? false
  }

  /** Whether the page has the title with which the whole task ended at the recording. */
  isKnownEnd(title: string): boolean {
    return this.#steps.at(-1)?.endsAs === traceOf(title, this.#values)
  }

  isUsualEnd(title: string): boolean {
    const { endsAs } = this.#step ?? {}
    return endsAs === undefined || endsAs === traceOf(title, this.#values)
  }
}
