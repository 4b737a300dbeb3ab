import { isWebAddress } from '../../ext/addresses.ts'
import { isRecord } from '../../messages/define.ts'
import { type SkillStep, type StepTarget, TARGET_FIELDS } from '../../messages/skills.ts'

export const STEP_LIMIT = 200

export const textOf = (value: unknown, length: number): string => String(value ?? '').slice(0, length)

function cleanTarget(sent: unknown): StepTarget | null {
  if (!isRecord(sent)) return null
  const target: Partial<StepTarget> = {}
  for (const field of TARGET_FIELDS) {
    const value = sent[field]
    if (typeof value === 'string' && value !== '') target[field] = textOf(value, 300)
  }
  return target.tag ? (target as StepTarget) : null
}

/** Rebuilds what a page or a window sent. With a name to ask for, a typed text is dropped. */
export function cleanStep(sent: unknown, askFor?: unknown): SkillStep | undefined {
  if (!isRecord(sent)) return undefined
  const { t, url, value } = sent
  // Cut off, it would name another page.
  if (t === 'navigate') return isWebAddress(url) ? { t, url } : undefined
  if (t === 'key') return { t, key: 'Enter' }
  if (t === 'login') return { t }
  const el = cleanTarget(sent.el)
  if (!el) return undefined
  if (t === 'click') return { t, el, ...(typeof sent.on === 'boolean' && { on: sent.on }) }
  if (t === 'select') return { t, el, value: textOf(value, 300) }
  if (t !== 'type') return undefined
  if (sent.sensitive) return { t, el, sensitive: true, param: textOf(sent.param || 'Code', 60) }
  const param = typeof askFor === 'string' ? textOf(askFor.trim(), 60) : ''
  return param ? { t, el, param } : { t, el, value: textOf(value, 5000) }
}

/** What the user would call the value of a field. */
export const fieldName = ({ label, aria, ph, name }: StepTarget): string => label ?? aria ?? ph ?? name ?? ''

/** The name of the value that a step asks for at every run. */
export const askedName = (step: SkillStep): string | undefined =>
  step.t === 'type' ? step.param || (step.sensitive && 'Code') : undefined

export const askedNames = (steps: readonly SkillStep[]): string[] => [
  ...new Set(steps.flatMap(step => askedName(step) || [])),
]

const sameTarget = (one: StepTarget, other: StepTarget) => one.css === other.css && one.tag === other.tag

/** Whether a step leaves nothing of the one before, such as the last choice in a list that arrow keys go through. */
const isReplaced = (last: SkillStep | undefined, step: SkillStep) =>
  (step.t === 'type' || step.t === 'select') && last?.t === step.t && sameTarget(step.el, last.el)

/** Adds a step to a recording. False when the step is dropped. */
export function addStep(steps: SkillStep[], step: SkillStep): boolean {
  const last = steps.at(-1)
  if (steps.length >= STEP_LIMIT || (step.t === 'login' && last?.t === 'login')) return false
  if (isReplaced(last, step)) steps.pop()
  steps.push(step)
  return true
}
