import { withoutNumbers } from '../../ext/cleanText.ts'
import { namesDay } from '../../ext/passingTexts.ts'
import { ANYTHING, type SkillStep, type SkillValues, type StepTarget } from '../../messages/skills.ts'
import { isKey, saysWhole } from './mentions.ts'
import { THING_NUMBER } from './ownThings.ts'
import { withValues } from './steps.ts'
import { type AskedValues, fingerprint } from './told.ts'

/** "{Text:2}" is a line of such a value. */
export const saysAsked = (text: string | undefined, names: readonly string[]) =>
  names.some(name => text?.includes(`{${name}}`) || text?.includes(`{${name}:`))

/** Whether a text names a thing by nothing but what is asked at each run: "Anna Berg", "#1043" or "Invoice 1043". */
function namesAsked(text: string, asked: AskedValues): boolean {
  const [, before = '', name] = /^([^{}]*)\{([^{}]+)\}$/.exec(text) ?? []
  const isNumber = asked.some(([its, value]) => its === name && /\d$/.test(value))
  return name !== undefined && (isNumber ? /^(?:\p{L}+[ -]?)?[^\p{L}\d]?$/u : /^[^\p{L}\d]?$/u).test(before)
}

/** A place in a row of several cells. */
const IN_CELLS = /^\d+\/(?!1 )/

/** Whether a control goes by what is asked for: it says that itself, or its row does as its name or in a column. */
export function isNamedByAsked(target: StepTarget, names: readonly string[]): boolean {
  const { row = '', place = '', group: _group, ...el } = target
  const isOfRow = row.startsWith('{') || IN_CELLS.test(place)
  return saysAsked([...Object.values(el), isOfRow ? row : ''].join('\n'), names)
}

/** Whether a row says what is asked for. "{Name}@firma.test" is the address of whoever has that name. */
const saysValue = (text: string) => /\{[^{}]+\}(?!@)/.test(text)

const isRow = ({ tag, role }: StepTarget) => tag === 'tr' || role === 'row'

/** What the row of a control says, or the name of one that is itself clicked. */
export const rowOf = (target: StepTarget): string | undefined =>
  target.row ?? (isRow(target) ? target.chosenFor?.trimEnd() : undefined)

/**
 * Behind another name than "Anna Berg" stands another city, and beside another order somebody else. Of several rows with a name,
 * only the whole tells which it is.
 */
function withNameOfRow(step: SkillStep, asked: AskedValues): SkillStep {
  if (!('el' in step) || step.isOwn || step.el.shared === 'yes') return step
  const [name] = (isRow(step.el) && /^[^{}]*\{[^{}]+\}(?= )/.exec(step.el.text ?? '')) || []
  if (name && namesAsked(name, asked)) return { ...step, el: { ...step.el, chosenFor: `${name} ` } }
  const { row = '', up, thing: _thing, spot, group, ...alone } = step.el
  const { tag, text = '' } = alone
  // "Pay 250" is no name.
  const isName = namesAsked(text, asked) && (tag === 'a' || !/^\p{L}/u.test(text))
  if (row && isName && !saysValue(row)) return { ...step, el: { ...alone, ...(group && { group }) } }
  const [first = '', ...others] = row.split('\n')
  if (!namesAsked(first, asked)) return step
  // The month that is asked for need not be the newest.
  const el = spot === 'first' ? { ...alone, row, ...(up && { up }) } : step.el
  const isWhole = others.length === 0 || others.some(saysValue)
  return { ...step, el: isWhole ? el : { ...el, row: `${first}\n${ANYTHING}` } }
}

/** What is clicked in a run with these values. */
const traceOfClicked = (step: SkillStep, values: SkillValues) => {
  const today = withValues(step, values)
  return fingerprint('el' in today ? (today.el.text ?? '').toLowerCase() : '')
}

/**
 * Of two with the name that is asked for, the recorded one is known by all that its row says. That tells nothing of anybody with
 * another name.
 */
export function withTwin(step: SkillStep, asked: AskedValues): SkillStep {
  if (!('el' in step)) return step
  const { twin, ...el } = step.el
  const names = asked.map(([name]) => name)
  if (step.t !== 'click' || !saysAsked(twin, names)) return withNameOfRow({ ...step, el } as SkillStep, asked)
  return { ...step, el: { ...el, twin: traceOfClicked(step, Object.fromEntries(asked)) } }
}

/** The step in a run: only somebody else than the recorded one of two is known by the name alone. */
export function withoutTwin(step: SkillStep, params: SkillValues): SkillStep {
  if (!('el' in step) || !step.el.twin) return step
  if (step.el.twin !== traceOfClicked(step, params)) return withNameOfRow(step, Object.entries(params))
  // The recorded one can be gone, and the other the only suggestion left.
  const { chosenFor: _chosenFor, ...el } = step.el
  return { ...step, el }
}

/** Only the agent can write "2026-12-24" as the page does. */
function linesWithDays(text: string, asked: AskedValues): string[] {
  const names = asked.map(([name]) => name)
  return text.split('\n').map(line => {
    const [name] = asked.find(([, value]) => namesDay(line, value)) ?? []
    return name === undefined || saysAsked(line, names) ? line : `{${name}}`
  })
}

/** The place of what fills one of several cells: "2/5 1/1". */
const OWN_CELL = /\/(?!1 )\d+ 1\/1$/

/** Whether a row is that of an asked address, whoever stands before it. */
const isRowOfMail = (line: string, place: string, asked: AskedValues) =>
  OWN_CELL.test(place) && asked.some(([name, value]) => line === `{${name}}` && value.includes('@'))

/**
 * Who has typed "December 2026" and gone to "INV-7700, December 2026" wants the row of another month then, whatever number it
 * has. Behind "Anna Berg", the month can be there by chance: with another one, the agent goes on.
 */
export function withAskedLine(step: SkillStep, asked: AskedValues): SkillStep {
  if (!('el' in step)) return step
  const { own = '', places = '', ...el } = step.el
  const names = asked.map(([name]) => name)
  const lines = linesWithDays(own, asked)
  const at = lines.findIndex(line => saysAsked(line, names))
  const marks = el.row?.split('\n') ?? []
  if (at < 0 || saysAsked(marks[0], names) || saysAsked(el.text, names)) return { ...step, el }
  const isNumber = (line: string) => namesAsked(lines[at]!, asked) && line.search(THING_NUMBER) >= 0
  const { [at]: place = '' } = places.split('\n')
  const isKnown = !el.shared && isRowOfMail(lines[at]!, place, asked)
  const isMark = (line: string) => !isKnown && !isNumber(line) && marks.some(mark => line.includes(mark))
  const before = lines.slice(0, at).filter(isMark)
  const row = [...before, lines[at]!].flatMap(line => [ANYTHING, line])
  const { href: _href, thing: _thing, shared: _shared, spot, ...kept } = el
  const isInSpot = spot !== undefined && spot !== 'first'
  const marksOfRow = { row: [...row, ANYTHING].join('\n'), ...(place && { place }) }
  return { ...step, el: { ...kept, ...marksOfRow, ...(isInSpot && { spot }) } }
}

/** Below "December 2026" stands what belongs to that month. By its own name alone, it would be the recorded one each time. */
export function withAskedHeading(step: SkillStep, asked: AskedValues): SkillStep {
  if (!('el' in step)) return step
  const { headings = '', ...el } = step.el
  const said = Object.values(el).join('\n')
  const names = asked.map(([name]) => name).filter(name => !saysAsked(said, [name]))
  const heading = linesWithDays(headings, asked).find(line => saysAsked(line, names))
  if (heading === undefined) return { ...step, el }
  const { href: _href, thing: _thing, spot, ...kept } = el
  const isInSpot = el.row !== undefined && spot !== undefined && spot !== 'first'
  return { ...step, el: { ...kept, heading, ...(isInSpot && { spot }) } }
}

/**
 * A link that names a thing leads to a page with that title. Who has looked for its number or its address wants the link in the
 * same place of the row that says today's, whatever the name there.
 */
export function withPageOfThing(
  step: SkillStep,
  recorded: SkillStep,
  titles: readonly string[],
  asked: AskedValues,
): SkillStep {
  if (step.t !== 'click' || recorded.t !== 'click') return step
  const { href, text } = recorded.el
  // Nothing is kept of an asked address.
  if (!href || !text || /@|%40/.test(href) || !titles.some(title => saysWhole(title, text))) return step
  const names = asked.filter(([, value]) => isKey(value)).map(([name]) => name)
  if (!saysAsked(step.el.row, names) || saysAsked(step.el.text, names)) return step
  return { ...step, el: { ...step.el, page: withoutNumbers(href) } }
}
