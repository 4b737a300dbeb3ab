import {
  isNumberMode,
  isTextMode,
  type WatchAction,
  type WatcherList,
  type WatcherSettings,
  type WatchInterval,
  type WatchMode,
} from '../../messages/watchers.ts'
import {
  field,
  hint,
  input,
  onSubmit,
  primaryButton,
  row,
  secondaryButton,
  select,
  setChoices,
  textArea,
} from '../elements/formControls.ts'
import { make } from '../elements/make.ts'
import { statusLine } from '../elements/statusLine.ts'
import { ipc } from '../util/ipc.ts'
import { webviews } from '../webviews/webviews.ts'

/** The watcher that is being made or edited. */
export type WatcherDraft = Pick<WatcherSettings, 'name' | 'url' | 'mode' | 'every' | 'action'> &
  Partial<WatcherSettings> & { id?: string }

export interface WatcherFormView {
  element: HTMLElement
  /** Skills may change while the form is open. */
  offerSkills(skills: WatcherList['skills']): void
}

const MODES: Record<WatchMode, string> = {
  changes: 'It changes',
  appears: 'This text appears',
  gone: 'This text disappears',
  below: 'The price goes below',
  above: 'The price goes above',
}
const INTERVALS: Record<WatchInterval, string> = {
  15: 'Every 15 minutes',
  60: 'Every hour',
  360: 'Every 6 hours',
  1440: 'Once a day',
}
const ACTIONS: Record<WatchAction, string> = {
  notify: 'Just tell me',
  skill: 'Tell me and run a skill',
  agent: 'Tell me and ask the agent',
}

const boxWith = (value: string) => Object.assign(input('text'), { value })

const choice = (texts: Record<string, string>, chosen: string | number) =>
  Object.assign(select(Object.entries(texts)), { value: String(chosen) })

function tipFor(mode: WatchMode): string {
  if (mode === 'changes') return 'Tip: pick a part of the page, or ads and clocks will count as changes.'
  return isNumberMode(mode)
    ? 'Tip: pick the price on the page, otherwise the first number on the page is used.'
    : ''
}

/** Its fields are never drawn anew, so what was typed stays through a pick and while another view is shown. */
export function createWatcherForm(draft: WatcherDraft, onEnd: () => void): WatcherFormView {
  let { selector = '', row: listRow, width, selectorText = '' } = draft
  /** A second pick cancels the first. */
  let picksUnderWay = 0

  const name = boxWith(draft.name)
  name.autofocus = true
  const url = boxWith(draft.url)
  const partLine = statusLine('agent-hint watcher-part').element
  const pickButton = secondaryButton('Pick a part of the page', pick)
  const wholePage = secondaryButton('Whole page', () => {
    selector = selectorText = ''
    listRow = undefined
    pickButton.focus()
    update()
  })
  const mode = choice(MODES, draft.mode)
  const text = boxWith(draft.text ?? '')
  const textField = field('Text', text)
  // A number field drops the comma, and makes 99,20 a hundred times as much.
  const number = Object.assign(boxWith(String(draft.number ?? '')), { inputMode: 'decimal' })
  const numberField = field('Amount (for example 1299)', number)
  const tip = hint()
  const every = choice(INTERVALS, draft.every)
  const action = choice(ACTIONS, draft.action)
  const skill = select()
  const noSkill = hint(
    'No skill may run without you yet. Turn on "Allow running without me" for one under Skills.',
  )
  const skillSection = make('div', 'agent-section', field('Skill', skill), noSkill)
  const prompt = textArea('For example: add it to my cart, then stop and ask me')
  prompt.value = draft.prompt ?? ''
  const promptField = field('What should the agent do?', prompt)
  const status = statusLine('agent-key-status').element

  const chosenMode = () => mode.value as WatchMode

  function update(): void {
    const part = selector ? `"${(selectorText || selector).slice(0, 80)}"` : 'the whole page'
    partLine.textContent = picksUnderWay > 0 ? 'Click the part of the page to watch...' : `Watching: ${part}`
    wholePage.hidden = !selector
    textField.hidden = !isTextMode(chosenMode())
    numberField.hidden = !isNumberMode(chosenMode())
    tip.textContent = selector ? '' : tipFor(chosenMode())
    skillSection.hidden = action.value !== 'skill'
    promptField.hidden = action.value !== 'agent'
  }

  async function pick(): Promise<void> {
    picksUnderWay++
    update()
    const part = await ipc.invoke('watchers:pick')
    picksUnderWay--
    status.textContent = part && 'error' in part ? part.error : ''
    if (part && !('error' in part)) {
      selector = part.selector
      listRow = part.row
      width = part.width
      selectorText = part.text
      url.value = part.url
    }
    update()
    // The page got it for the Escape key.
    if (webviews.isPage(document.activeElement)) pickButton.focus()
  }

  const element = make(
    'form',
    'agent-card watcher-form',
    field('Name', name),
    field('Page', url),
    partLine,
    row(pickButton, wholePage),
    field('Tell me when', mode),
    textField,
    numberField,
    tip,
    field('Check', every),
    field('Then', action),
    skillSection,
    promptField,
    row(primaryButton('Save watcher'), secondaryButton('Cancel', onEnd)),
    status,
  )
  element.addEventListener('change', update)
  onSubmit(element, status, async () => {
    const isText = isTextMode(chosenMode())
    const outcome = await ipc.invoke('watchers:save', {
      id: draft.id,
      name: name.value,
      url: url.value.trim(),
      selector,
      row: listRow,
      width,
      selectorText,
      mode: chosenMode(),
      text: isText ? text.value : '',
      number: isText ? null : number.value,
      every: Number(every.value) as WatchInterval,
      action: action.value as WatchAction,
      skillId: skill.value,
      prompt: prompt.value,
    })
    if (outcome.ok) onEnd()
    return outcome
  })
  update()

  return {
    element,
    offerSkills(skills) {
      const allowed = skills.filter(({ unattended }) => unattended)
      const chosen = skill.value || draft.skillId
      setChoices(
        skill,
        allowed.map(({ id, name }) => [id, name]),
      )
      // One that may no longer run leaves the list without a choice, rather than with another skill.
      if (chosen) skill.value = chosen
      noSkill.hidden = allowed.length > 0
    },
  }
}
