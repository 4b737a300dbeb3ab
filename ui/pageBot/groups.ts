import { slugify } from '../../ext/pageBot/names.ts'
import { CHANNELS } from '../../messages/pageBot.ts'
import { button } from '../elements/dialog.ts'
import { link } from '../elements/dialogParts.ts'
import { checkBox, field, input } from '../elements/formControls.ts'
import { make } from '../elements/make.ts'
import { ipc } from '../util/ipc.ts'
import { CHANNEL_NAMES } from './activity.ts'
import { createChannels } from './channels.ts'
import type { EditedGroup } from './draft.ts'
import type { Editor, Panel } from './editor.ts'
import { bind, confirmed, drawEntries } from './parts.ts'

const failure = ({ message }: Error) => ({ text: '', error: message })

const channelSummary = ({ channels }: EditedGroup) =>
  CHANNELS.filter(channel => channels[channel])
    .map(channel => CHANNEL_NAMES[channel])
    .join(', ') || 'no channels yet'

/** The tab with the businesses that the bot answers for. */
export function createGroups(editor: Editor): Panel {
  const currentGroup = () => editor.draft.groups.find(({ id }) => id === editor.selected.group)
  const change = (edit: (group: EditedGroup) => void) => {
    const group = currentGroup()
    if (group) edit(group)
    renderGroupList()
  }

  const list = make('nav', 'bot-entries')
  const name = input('text', 'e.g. Dunmarrow Metalworks')
  const showName = bind(name, currentGroup, 'name', renderGroupList)
  const business = input('text', 'e.g. Dunmarrow Metalworks Industries')
  const showBusiness = bind(business, currentGroup, 'business_name')
  const bases = make('div', 'bot-row')
  const channels = createChannels({ editor, currentGroup, change })
  const checkButton = button("Test this group's connections", check)
  const checkResult = Object.assign(make('pre', 'bot-output'), { role: 'status', hidden: true })
  const deleteLink = link('Delete this group', deleteGroup, 'is-danger')
  const form = make(
    'div',
    'bot-editor',
    field('Group name', name),
    field('Answers as (business name)', business),
    make('h3', '', 'Knowledge bases'),
    bases,
    make('h3', '', 'Channels of this group'),
    channels.element,
    make('div', 'bot-row', checkButton),
    checkResult,
    make('p', 'corv-sd-muted', 'Tokens are encrypted and kept on this computer only.'),
    deleteLink,
  )

  function select(id: string | undefined): void {
    editor.selected.group = id
    render()
  }

  function renderGroupList(): void {
    const entries = editor.draft.groups.map(group => ({
      id: group.id,
      name: group.name.trim() || 'Untitled group',
      detail: channelSummary(group),
    }))
    drawEntries(list, entries, editor.selected.group, select)
  }

  function renderGroupKbs({ kbs }: EditedGroup): void {
    const boxes = editor.draft.kbs.map(({ id, name }) =>
      checkBox(name.trim() || id, kbs.includes(id), isOn =>
        change(group => {
          group.kbs = isOn ? [...group.kbs, id] : group.kbs.filter(each => each !== id)
        }),
      ),
    )
    bases.replaceChildren(...boxes)
  }

  function render(): void {
    renderGroupList()
    const group = currentGroup()
    form.hidden = !group
    checkResult.hidden = true
    if (!group) return
    showName()
    showBusiness()
    renderGroupKbs(group)
    channels.render()
    deleteLink.hidden = editor.draft.groups.length < 2
  }

  function newGroup(): void {
    const { groups, kbs } = editor.draft
    // What is left of a deleted group must not pass to another business.
    const taken = [...groups.map(({ id }) => id), ...editor.status.usedIds.groups]
    const id = slugify(`group-${groups.length + 1}`, taken)
    groups.push({
      id,
      name: 'New group',
      business_name: '',
      kbs: kbs.slice(0, 1).map(base => base.id),
      channels: { messenger: false, instagram: false, website: false, email: false },
      page_id: '',
      websites: [],
      gmail: { query: '' },
    })
    editor.isDirty = true
    select(id)
    name.focus()
    name.select()
  }

  async function deleteGroup(): Promise<void> {
    const group = currentGroup()
    const { draft } = editor
    if (!group || draft.groups.length < 2) return
    const question = `Delete the group "${group.name}"? Its channels stop being answered. Knowledge bases are kept.`
    if (!(await confirmed(question, 'Delete'))) return
    draft.groups = draft.groups.filter(each => each !== group)
    editor.isDirty = true
    select(draft.groups[0]?.id)
    editor.say('Group removed. Click Save settings to keep the change.')
  }

  async function check(): Promise<void> {
    if (!(await editor.save())) return
    const group = currentGroup()
    if (!group) return
    const { text = '', error } = await editor.busy(checkButton, 'Testing...', () =>
      ipc.invoke('pageBot:check', group.name || group.id).catch(failure),
    )
    const lines = [text, error ? `The test did not finish: ${error}` : ''].filter(Boolean)
    checkResult.textContent = lines.join('\n') || 'Nothing to test. Switch on a channel of this group first.'
    checkResult.classList.toggle('is-error', Boolean(error) || text.includes('PROBLEM'))
    checkResult.hidden = false
  }

  return {
    element: make(
      'div',
      'bot-panel',
      make(
        'p',
        'corv-sd-muted',
        'A group is one business. Give it a name, the knowledge it uses, and its own channels. Make another group for another business.',
      ),
      make('div', 'bot-split', make('div', 'bot-aside', list, button('New group', newGroup)), form),
    ),
    render,
  }
}
