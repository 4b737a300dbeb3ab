import { isRecord } from '../../messages/define.ts'
import { NEW_NUMBER, type SkillStep } from '../../messages/skills.ts'
import { withAskedHeading, withAskedLine, withPageOfThing, withTwin } from './foundThings.ts'
import { MIN_LENGTH, readAsked, withMentions } from './mentions.ts'
import { goesOnFrom, withoutParts, withoutValue } from './namedValues.ts'
import { leaveOwnThings } from './ownThings.ts'
import { traceFinders } from './searchHits.ts'
import { askedName, cleanStep, linesOfValue, TYPED_LENGTH, textOf, withoutCodes, withTexts } from './steps.ts'
import { fingerprint, traceAnswers, traceOf } from './told.ts'

/** A name has up to 60 characters, with its number. */
const NAME_LENGTH = 54

interface AskedText {
  name: string
  value: string
  keepsFocus: boolean
  /** An editor has no list of suggestions, but buttons that leave it the focus. */
  isLine: boolean
}

/** Another day, other suggestions come for a text. One that was known by other words would be the recorded one. */
function asChoice(step: SkillStep, { name, value, keepsFocus, isLine }: AskedText): SkillStep {
  if (step.t !== 'click') return step
  const { tag, role, text = '' } = step.el
  const chosenFor = `{${name}}`
  // Who has typed the whole name wants nothing that only begins like it.
  if (text === chosenFor) return step
  const isUnmarkedRow = keepsFocus && isLine && !role && !/^(?:a|button|input|label|summary)$/.test(tag)
  const isNamed = text.includes(chosenFor)
  const isLike = isNamed || goesOnFrom(text, value)
  // Many a tab is an unmarked "li", too.
  const isInList = role === 'option' || isUnmarkedRow || (tag === 'li' && (keepsFocus || isLike))
  if (!isInList && !(keepsFocus && isLike)) return step
  const el = isNamed ? step.el : { tag, ...(role && { role }), text: chosenFor }
  // What ends "Bob Stone" in "Bob Stone · Rome" parts it from "Bob Stone-Lund · Rome", too.
  const [, rest = ''] = text.split(chosenFor)
  const [end] = /^ ?[^\s\p{L}\d{]?/u.exec(rest)!
  // Who types "Anna" for "Anna Berg" wants whoever has a name.
  const isWhole = isNamed && (/\s/.test(value) || !/^ \p{L}/u.test(rest))
  return { ...step, el: { ...el, chosenFor: isWhole ? `${chosenFor}${end.trimEnd()} ` : chosenFor } }
}

/**
 * Gives each value that is asked for a name of its own: a van goes from one "City" to another, and "{Name}" in the text of a
 * campaign stands for each reader's.
 */
function nameOnce(sent: unknown) {
  const taken = new Set([NEW_NUMBER.slice(1, -1)])
  const said = JSON.stringify(sent)
  const isTaken = (name: string) => taken.has(name) || said.includes(`{${JSON.stringify(name).slice(1, -1)}`)
  return (step: SkillStep): SkillStep => {
    const name = askedName(step)
    if (!name) return step
    let param = name
    for (let count = 2; isTaken(param); count++) param = `${name.slice(0, NAME_LENGTH)} (${count})`
    taken.add(param)
    return { ...step, param } as SkillStep
  }
}

/** What is kept of the steps that the user has reviewed, with the names of the values to ask for at each run. */
export function keptSteps(sent: readonly { step: unknown; askFor: unknown }[]): SkillStep[] {
  const withOwnName = nameOnce(sent)
  const withoutOwnThings = leaveOwnThings()
  const withFinders = traceFinders()
  const steps = sent.flatMap(({ step, askFor }) => {
    const kept = cleanStep(step, askFor)
    const recorded = isRecord(step) && !step.sensitive ? textOf(step.value, TYPED_LENGTH).trim() : ''
    return kept ? { ...withOwnName(kept), recorded } : []
  })
  const all = readAsked(steps)
  const asked: [name: string, value: string][] = []
  let before: AskedText | undefined
  return steps.map(({ recorded: value, ...cleaned }, index) => {
    const kept = withMentions(cleaned, all)
    const name = askedName(kept)
    if (name && value) asked.push([name, value])
    const long = asked
      .flatMap(each => [each, ...linesOfValue(each)])
      .filter(([, each]) => each.length >= MIN_LENGTH)
    const whole = long.reduce((step, [its, each]) => withoutValue(step, each, its), kept)
    const named = asked.reduce(
      (step, [its, each]) => withTexts(step, text => withoutParts(text, each, its)),
      whole,
    )
    const told = before ? asChoice(named, before) : named
    const isLine = 'el' in kept && kept.el.tag === 'input'
    before = name && value ? { name, value, keepsFocus: 'keepsFocus' in kept, isLine } : undefined
    if (told.t === 'type' && told.over !== undefined) told.over = fingerprint(told.over)
    if (Array.isArray(told.declines)) told.declines = told.declines.map(withoutCodes)
    if (told.leaves) told.leaves = told.leaves.map(answers => traceAnswers(answers, asked))
    if (told.endsAs !== undefined) told.endsAs = traceOf(told.endsAs, asked)
    if (told.says) told.says = told.says.map(text => traceOf(text, asked))
    const row = withAskedLine(withTwin(withoutOwnThings(told, value), asked), asked)
    const next = steps[index + 1]
    const titles = next ? next.about?.[0] : [cleaned.endsAs ?? '']
    const link = withPageOfThing(row, cleaned, titles ?? [], asked)
    return withFinders(withAskedHeading(link, asked), value)
  })
}
