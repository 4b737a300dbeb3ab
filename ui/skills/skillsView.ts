import type { ReviewEntry, SkillSummary } from '../../messages/skills.ts'
import { log } from '../agent/log.ts'
import {
  askText,
  confirmDeletion,
  createSubView,
  heading,
  showConversation,
  showFailure,
  showRefusal,
} from '../agent/subView.ts'
import { when } from '../agent/when.ts'
import {
  card,
  checkBox,
  deleteButton,
  field,
  hint,
  input,
  primaryButton,
  row,
  secondaryButton,
  textArea,
} from '../elements/formControls.ts'
import { make } from '../elements/make.ts'
import { statusLine } from '../elements/statusLine.ts'
import { ipc } from '../util/ipc.ts'
import { webviews } from '../webviews/webviews.ts'
import { recording } from './recording.ts'
import { createReview } from './review.ts'

/** Stands in the list's place until it is saved or discarded. */
let review: HTMLElement[] | undefined

export const skillsView = createSubView({
  icon: 'carbon:flow',
  title: 'Skills: record a task once, replay it any time',
  content: async () => review ?? skillList(),
})

export function beginReview(entries: ReviewEntry[]): Promise<void> {
  review = createReview(entries, () => {
    review = undefined
    skillsView.redraw()
  })
  return skillsView.show()
}

ipc.on('skills:event', ({ kind }) => {
  if (kind === 'changed' && !review) skillsView.redraw()
})

async function startRecording(): Promise<void> {
  const outcome = await ipc.invoke('skills:startRecording')
  if (!outcome.ok) return showRefusal(outcome.error)
  showConversation()
  recording.set({ count: 1, label: '' })
  log.add(
    'note',
    'Recording. Do the task in this tab the way you normally would, then click Stop in the red bar. Passwords are not recorded.',
  )
  webviews.focus()
}

async function rename({ id, name }: SkillSummary): Promise<void> {
  const chosen = await askText(`New name for "${name}"`, name)
  if (chosen) await ipc.invoke('skills:update', { id, name: chosen })
}

async function remove({ id, name }: SkillSummary): Promise<void> {
  if (await confirmDeletion(`Delete the skill "${name}"?`)) await ipc.invoke('skills:delete', id)
}

function skillCard(skill: SkillSummary): HTMLElement {
  const { id, name, steps, params, sensitive, multiline, unattended, lastRun, lastResult } = skill
  const values = params.map(param => {
    const isSecret = sensitive.includes(param)
    const hasLines = !isSecret && multiline.includes(param)
    return { param, isSecret, box: hasLines ? textArea(param) : input(isSecret ? 'password' : 'text', param) }
  })
  const status = statusLine('agent-key-status').element

  async function run(): Promise<void> {
    const empty = values.find(({ box }) => box.value === '')
    if (empty) {
      status.textContent = `Fill in "${empty.param}" first.`
      empty.box.focus()
      return
    }
    const given = Object.fromEntries(values.map(({ param, box }) => [param, box.value]))
    for (const { isSecret, box } of values) if (isSecret) box.value = ''
    showConversation()
    const outcome = await ipc.invoke('skills:run', { id, params: given })
    if (!outcome.ok) log.add('error', outcome.error)
  }

  const labels = make('ol', 'skill-steps', ...steps.map(label => make('li', '', label)))
  const form = make(
    'form',
    'agent-section',
    ...values.map(({ param, isSecret, box }) => field(isSecret ? `${param} (not saved)` : param, box)),
    checkBox('Allow running without me (watchers, VS Code, Claude Code)', unattended, isOn =>
      ipc.invoke('skills:update', { id, unattended: isOn }).catch(showFailure),
    ),
    row(
      primaryButton('Run'),
      secondaryButton('Rename', () => rename(skill).catch(showFailure)),
      deleteButton(() => remove(skill).catch(showFailure)),
    ),
    status,
  )
  form.addEventListener('submit', event => {
    event.preventDefault()
    run()
  })
  return card(
    { id, name, aside: `${steps.length} steps` },
    hint(`Last run: ${when(lastRun)}${lastResult ? ` (${lastResult})` : ''}`),
    make('details', '', make('summary', '', 'Steps'), labels),
    form,
  )
}

async function skillList(): Promise<HTMLElement[]> {
  const [state, skills] = await Promise.all([ipc.invoke('skills:isRecording'), ipc.invoke('skills:list')])
  const record = primaryButton(state.recording ? 'Recording...' : 'Record a new skill', startRecording)
  record.disabled = state.recording
  return [
    ...heading(
      'Skills',
      'Do a task once while Corvella records it, then replay it any time. If a website changes, the agent finishes the remaining steps for you. Passwords are never saved.',
    ),
    record,
    hint('Open the page where the task starts, click Record, do the task, then click Stop.'),
    ...(skills.length > 0 ? skills.map(skillCard) : [make('p', 'agent-hint agent-empty', 'No skills yet.')]),
  ]
}
