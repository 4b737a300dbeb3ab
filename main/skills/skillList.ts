import { join } from 'node:path'
import { isRecord } from '../../messages/define.ts'
import type { Skill, SkillForm } from '../../messages/skills.ts'
import { userDataPath } from '../util/program.ts'
import { sendToAllWindows } from '../windows/windows.ts'
import { keptSteps } from './keptSteps.ts'
import { newId, openList, withFields } from './savedList.ts'
import { STEP_LIMIT } from './steps.ts'
import { skillSummary } from './texts.ts'

export const skills = openList<Skill>(
  join(userDataPath, 'skills.json'),
  ({ name, steps }) => typeof name === 'string' && Array.isArray(steps) && steps.every(isRecord),
)

export const announceSkills = (): void => sendToAllWindows('skills:event', { kind: 'changed' })

export const listSkills = () => skills.all().map(skillSummary)

const cleanName = (name: unknown) =>
  String(name ?? '')
    .trim()
    .slice(0, 80)

/** Windows are told also of a change that failed: they show what holds. */
const change = (edit: Parameters<typeof skills.change>[0]) => skills.change(edit).finally(announceSkills)

export async function saveSkill(form: SkillForm | undefined): Promise<void> {
  if (!Array.isArray(form?.steps)) throw new Error('Not allowed')
  const name = cleanName(form.name)
  if (!name) throw new Error('Give the skill a name.')
  const ask = isRecord(form.ask) ? form.ask : {}
  const reviewed = form.steps.slice(0, STEP_LIMIT)
  const steps = keptSteps(reviewed.map(entry => ({ step: entry?.step, askFor: ask[entry?.index] })))
  // Who drops a step may want the field empty that it has filled.
  if (!reviewed.every((entry, at) => entry?.index === at)) for (const step of steps) delete step.filled
  if (steps.length < 2) throw new Error('Nothing was recorded besides opening the page.')
  const fields = { name, steps, unattended: form.unattended === true }
  await change(all =>
    skills.find(form.id)
      ? withFields(all, form.id, fields)
      : [...all, { id: newId(), ...fields, createdAt: Date.now() }],
  )
}

export async function updateSkill(update: Partial<Skill> | undefined): Promise<boolean> {
  if (!update || !skills.find(update.id)) return false
  const name = typeof update.name === 'string' ? cleanName(update.name) : ''
  const { id, unattended } = update
  const fields = { ...(name && { name }), ...(typeof unattended === 'boolean' && { unattended }) }
  await change(all => withFields(all, id, fields))
  return true
}

export const deleteSkill = (id: string): Promise<void> => change(all => all.filter(skill => skill.id !== id))
