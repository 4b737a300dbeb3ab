import type { ReviewEntry, SkillForm } from '../../messages/skills.ts'
import { heading } from '../agent/subView.ts'
import {
  checkBox,
  field,
  hint,
  input,
  onSubmit,
  primaryButton,
  row,
  secondaryButton,
} from '../elements/formControls.ts'
import { make } from '../elements/make.ts'
import { statusLine } from '../elements/statusLine.ts'
import { ipc } from '../util/ipc.ts'

/** The form in which a recording becomes a skill. It keeps the user's choices for as long as it is kept itself. */
export function createReview(entries: ReviewEntry[], onEnd: () => void): HTMLElement[] {
  const dropped = new Set<ReviewEntry>()
  const ask: SkillForm['ask'] = {}
  let unattended = false

  function item(entry: ReviewEntry): HTMLElement {
    const { index, label, canAsk, sensitive, suggest } = entry
    const keep = checkBox(label, true, isKept => (isKept ? dropped.delete(entry) : dropped.add(entry)))
    Object.assign(keep.control!, { title: 'Keep this step', disabled: index === 0 })
    if (sensitive) keep.lastElementChild?.append(make('em', 'agent-hint', ' asked each time, never saved'))
    if (!canAsk) return make('li', '', keep)
    const asked = checkBox('Ask each time', false, isAsked => {
      if (isAsked) ask[index] = suggest || `Value ${index + 1}`
      else delete ask[index]
    })
    asked.classList.add('skill-ask')
    return make('li', '', keep, asked)
  }

  const name = input('text', 'For example: Download my payslip')
  name.autofocus = true
  const status = statusLine('agent-key-status').element
  const save = primaryButton('Save skill')
  const form = make(
    'form',
    'agent-section',
    field('Name', name),
    make('ol', 'skill-steps skill-review', ...entries.map(item)),
    checkBox('Allow running without me (page watchers, VS Code, Claude Code)', false, isOn => {
      unattended = isOn
    }),
    hint('Leave this off for anything that pays, sends or submits. Skills you run yourself always work.'),
    row(save, secondaryButton('Discard', onEnd)),
    status,
  )
  onSubmit(form, status, async () => {
    const steps = entries.filter(entry => !dropped.has(entry))
    const outcome = await ipc.invoke('skills:save', { name: name.value, steps, ask, unattended })
    if (outcome.ok) onEnd()
    return outcome
  })

  return [
    ...heading(
      'Save the skill',
      'Check the steps. Untick a step to drop it. For text you type differently each time, tick "Ask each time".',
    ),
    form,
  ]
}
