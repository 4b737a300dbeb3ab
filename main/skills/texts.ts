import type {
  ReviewEntry,
  Skill,
  SkillStep,
  SkillSummary,
  SkillValues,
  StepTarget,
} from '../../messages/skills.ts'
import { askedName, askedNames, fieldName, withToday } from './steps.ts'
import { fingerprint } from './told.ts'

/** The first step that did not work, counted from 0. */
export interface StepFailure {
  failedAt: number
  error: string
  /** The page may be as it was: the recording itself is not enough to repeat the step. */
  isOfRecording?: boolean
  /** It may have worked all the same. */
  isCarriedOut?: boolean
}

/** For whoever takes over a replay. */
export const notTwice = (index: number): string =>
  `Step ${index + 1} was carried out, and may have worked: read the page, and do not repeat it unless it plainly had no effect.`

export function describeTarget(target: StepTarget | undefined): string {
  if (!target) return 'an element'
  const { label, text, aria, ph, title, name, id, tag } = target
  // A file that was written elsewhere may hold a number.
  return `"${String(label || text || aria || ph || title || name || id || tag).slice(0, 60)}"`
}

/** Which of several like elements it is. Whoever takes over must not do it to another thing. */
export function besideWhat({ row, spot, heading, group }: StepTarget): string {
  const [, ...column] = String(spot ?? '').split('\n')
  const places = { beside: row, in: column.join('\n'), under: [heading, group].filter(Boolean).join('\n') }
  return Object.entries(places)
    .map(
      ([where, texts]) => texts && ` ${where} "${String(texts).trim().replace(/\n+/g, ', ').slice(0, 120)}"`,
    )
    .filter(Boolean)
    .join('')
}

function shortAddress(url: string): string {
  if (!URL.canParse(url)) return url
  const { host, pathname } = new URL(url)
  return host + pathname.replace(/\/$/, '')
}

const LABEL_LENGTH = 40

export function describeStep(step: SkillStep): string {
  switch (step.t) {
    case 'navigate':
      return `Open ${shortAddress(step.url)}`
    case 'click':
      return `${step.inComponent ? 'Use' : 'Click'} ${describeTarget(step.el)}${step.clicks ? `, ${step.clicks} times quickly` : ''}`
    case 'type': {
      const { el, sensitive, value = '', adds } = step
      const name = askedName(step)
      if (name && sensitive) return `Ask for "${name.slice(0, 60)}" and type it`
      const where = `${adds ? `${adds} the text in` : 'in'} ${describeTarget(el)}`
      if (name) return `Type your "${name}" ${where}`
      return `Type "${value.trim().slice(0, LABEL_LENGTH)}${value.length > LABEL_LENGTH ? '...' : ''}" ${where}`
    }
    case 'select':
      return `Choose "${step.value.replaceAll('\n', ', ')}" in ${describeTarget(step.el)}`
    case 'key':
      return `Press ${step.key}`
    case 'login':
      return 'Fill your saved login'
    default:
      return (step as { t: string }).t
  }
}

export const numberedStep = (step: SkillStep, index: number): string => `${index + 1}. ${describeStep(step)}`

/** For whoever takes over a replay. */
export const stepToDo = (step: SkillStep, index: number): string =>
  numberedStep(step, index) + ('el' in step && step.el ? besideWhat(step.el) : '')

const isSensitive = (step: SkillStep) => step.t === 'type' && step.sensitive === true
const hasLines = (step: SkillStep) => step.t === 'type' && step.el?.tag !== 'input'

export function skillSummary({ id, name, steps, unattended, lastRun, lastResult }: Skill): SkillSummary {
  const [first] = steps
  const namesOf = (isWanted: typeof isSensitive) => askedNames(steps.filter(isWanted))
  return {
    id,
    name,
    steps: steps.map(describeStep),
    params: askedNames(steps),
    sensitive: namesOf(isSensitive),
    multiline: namesOf(hasLines),
    unattended: unattended === true,
    lastRun: lastRun ?? null,
    lastResult: lastResult ?? null,
    ...(first?.t === 'navigate' && { startUrl: withToday(first.url) }),
  }
}

export const reviewEntry = (step: SkillStep, index: number): ReviewEntry => ({
  index,
  step,
  label: describeStep(step),
  canAsk: step.t === 'type' && !step.sensitive,
  sensitive: isSensitive(step),
  suggest: 'el' in step ? fieldName(step.el) : '',
})

function valueNote(step: SkillStep, params: SkillValues): string {
  if (isSensitive(step)) return ' (ask the user for this value; it is not saved)'
  if (step.t !== 'type') return ''
  const { over, value = '' } = step
  const name = askedName(step)
  const isTold = name ? Object.hasOwn(params, name) : value.length > LABEL_LENGTH
  const whose = over === fingerprint('') ? 'the field was empty then' : 'only a part of this was mine'
  return [
    isTold && ` (value: "${name ? params[name] : value}")`,
    over !== undefined && ` (${whose}: keep what the page holds there today)`,
  ]
    .filter(Boolean)
    .join('')
}

/** The task with which the agent takes over a replay, in the user's voice. */
export function handoffPrompt({ name, steps }: Skill, failure: StepFailure, params: SkillValues): string {
  const { failedAt, error, isOfRecording, isCarriedOut } = failure
  const guess = isOfRecording || isCarriedOut ? '' : ' The page has likely changed since I recorded it.'
  // A name that two steps share stands for one value.
  const secret = askedNames(steps.filter(isSensitive))
  const shown = Object.fromEntries(Object.entries(params).filter(([each]) => !secret.includes(each)))
  const failed = isCarriedOut ? 'carried out' : 'failed here'
  const state = (index: number) => (index < failedAt ? 'done' : index === failedAt ? failed : 'to do')
  const request = isCarriedOut
    ? `${notTwice(failedAt)} Then finish the task on the current page.`
    : 'Please finish the task on the current page, beginning at the failed step.'
  return [
    `I was replaying my recorded skill "${name}" in this tab, and step ${failedAt + 1} failed: ${error}.${guess}`,
    '',
    'Recorded steps:',
    ...steps.map((step, index) => `[${state(index)}] ${stepToDo(step, index)}${valueNote(step, shown)}`),
    '',
    `${request} Follow what the remaining steps were for rather than their exact words, and ask me before submitting, paying or sending anything.`,
  ].join('\n')
}
