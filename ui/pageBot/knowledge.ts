import { slugify } from '../../ext/pageBot/names.ts'
import type { Knowledge } from '../../messages/pageBot.ts'
import { button } from '../elements/dialog.ts'
import { link } from '../elements/dialogParts.ts'
import { field, input } from '../elements/formControls.ts'
import { iconButton } from '../elements/iconButton.ts'
import { make } from '../elements/make.ts'
import { onEnter } from '../elements/textField.ts'
import { ipc, refusal } from '../util/ipc.ts'
import { count, plural } from '../util/plural.ts'
import type { Editor, Panel } from './editor.ts'
import { bind, confirmed, drawEntries } from './parts.ts'

const USUAL_MAX_CHARS = 150_000

const heading = (text: string) => make('h3', '', text)
const note = (text = '') => make('p', 'corv-sd-muted', text)

function sizeNote({ total_chars = 0, max_chars = USUAL_MAX_CHARS }: Partial<Knowledge>): string {
  const share = Math.min(100, Math.round((100 * total_chars) / max_chars))
  return `Uses ${count(total_chars)} of ${count(max_chars)} characters (${share}%).`
}

function sourceItem(name: string, chars: number | undefined, remove: () => void): HTMLElement {
  const size = chars === undefined ? 'not read yet' : `${count(chars)} characters`
  return make(
    'li',
    'bot-item',
    make('span', '', name),
    make('small', '', size),
    iconButton('carbon:trash-can', 'Remove', remove),
  )
}

/** The tab with what the bot knows. */
export function createKnowledge(editor: Editor): Panel {
  const currentKb = () => editor.draft.kbs.find(({ id }) => id === editor.selected.kb)
  const groupsUsing = (id: string) => editor.draft.groups.filter(({ kbs }) => kbs.includes(id))

  const list = make('nav', 'bot-entries')
  const name = input('text', 'e.g. Steel roofing products')
  const showName = bind(name, currentKb, 'name', renderKbList)
  const usedBy = note()
  const notes = make('textarea', 'field bot-notes')
  Object.assign(notes, {
    rows: 9,
    spellcheck: false,
    placeholder: 'Products, prices, delivery areas, payment, contact details, how to answer...',
  })
  const showNotes = bind(notes, currentKb, 'notes')
  const files = make('ul')
  const urls = make('ul')
  const url = input('text', 'https://shop.example/products/roofing')
  url.ariaLabel = 'Address of a website page'
  onEnter(url, addUrl)
  const buildButton = button('Read files and links again', build)
  const size = note()
  const results = make('ul', 'bot-results')
  const deleteLink = link('Delete this knowledge base', deleteKb, 'is-danger')

  function renderKbList(): void {
    const entries = editor.draft.kbs.map(({ id, name }) => {
      const groups = groupsUsing(id).length
      const detail = groups === 0 ? 'not in a group' : `in ${plural(groups, 'group')}`
      return { id, name: name.trim() || 'Untitled', detail }
    })
    drawEntries(list, entries, editor.selected.kb, id => {
      editor.selected.kb = id
      render()
    })
  }

  function renderSources(base: string): void {
    const knowledge = editor.status.knowledge[base]
    const remove = (request: () => Promise<unknown>) => async () => {
      await request().catch(refusal)
      await build()
    }
    const ofFiles = (knowledge?.files ?? []).map(({ name, chars }) =>
      sourceItem(
        name,
        chars,
        remove(() => ipc.invoke('pageBot:removeFile', { base, name })),
      ),
    )
    const ofUrls = (knowledge?.urls ?? []).map(({ url, chars }) =>
      sourceItem(
        url,
        chars,
        remove(() => ipc.invoke('pageBot:removeUrl', { base, url })),
      ),
    )
    files.replaceChildren(...(ofFiles.length > 0 ? ofFiles : [make('li', 'corv-sd-muted', 'No files yet.')]))
    urls.replaceChildren(...(ofUrls.length > 0 ? ofUrls : [make('li', 'corv-sd-muted', 'No links yet.')]))
    size.textContent = sizeNote(knowledge ?? {})
  }

  function render(): void {
    renderKbList()
    const base = currentKb()
    if (!base) return
    showName()
    showNotes()
    const groups = groupsUsing(base.id).map(({ id, name }) => name || id)
    usedBy.textContent =
      groups.length > 0
        ? `Used by groups: ${groups.join(', ')}.`
        : 'Not used by any group yet. Tick it in a group under Groups & channels.'
    renderSources(base.id)
    deleteLink.hidden = base.id === 'main'
  }

  function newKb(): void {
    const { kbs } = editor.draft
    const taken = [...kbs.map(({ id }) => id), ...editor.status.usedIds.bases]
    const id = slugify(`knowledge-${kbs.length + 1}`, taken)
    kbs.push({ id, name: 'New knowledge base', notes: '' })
    editor.selected.kb = id
    editor.isDirty = true
    render()
    name.focus()
    name.select()
  }

  async function deleteKb(): Promise<void> {
    const base = currentKb()
    if (!base || base.id === 'main') return
    const dependent = groupsUsing(base.id).find(({ kbs }) => kbs.length === 1)
    if (dependent) {
      const text = `Group "${dependent.name}" only uses this knowledge base. Give that group another one first.`
      return editor.say(text, true)
    }
    if (!(await confirmed(`Delete "${base.name}" with its notes, files and links?`, 'Delete'))) return
    if (!(await editor.save())) return
    const outcome = await ipc.invoke('pageBot:deleteKb', base.id).catch(refusal)
    if (!outcome.ok) return editor.say(outcome.error, true)
    const { draft } = editor
    draft.kbs = draft.kbs.filter(({ id }) => id !== base.id)
    for (const group of draft.groups) group.kbs = group.kbs.filter(id => id !== base.id)
    editor.selected.kb = 'main'
    await editor.load()
    editor.showTab('knowledge')
    editor.say('Knowledge base deleted.')
  }

  async function addFiles(): Promise<void> {
    // A new knowledge base has no folder yet.
    if (!(await editor.save())) return
    const outcome = await ipc.invoke('pageBot:addFiles', editor.selected.kb).catch(refusal)
    if (!outcome.ok) editor.say(outcome.error, true)
    else if (outcome.added.length > 0) await build()
  }

  async function addUrl(): Promise<void> {
    const typed = url.value.trim()
    if (!typed || !(await editor.save())) return
    const outcome = await ipc
      .invoke('pageBot:addUrl', { base: editor.selected.kb, url: typed })
      .catch(refusal)
    if (!outcome.ok) return editor.say(outcome.error, true)
    url.value = ''
    await build()
  }

  async function build(): Promise<void> {
    const ask = () => ipc.invoke('pageBot:buildKnowledge', editor.selected.kb).catch(refusal)
    const outcome = await editor.busy(buildButton, 'Reading...', ask)
    if (!outcome.ok) return editor.say(`Could not read the sources: ${outcome.error}`, true)
    await editor.load()
    editor.showTab('knowledge')
    const lines = outcome.results.flatMap(({ source, ok, truncated, error }) => {
      if (!ok) return make('li', 'is-error', `${source}: ${error}`)
      return truncated ? make('li', 'is-warning', `${source}: very long, only the first part is used.`) : []
    })
    results.replaceChildren(...lines)
    const read = outcome.results.filter(({ ok }) => ok).length
    editor.say(`Read ${read} of ${outcome.results.length} sources.`)
  }

  return {
    element: make(
      'div',
      'bot-panel',
      note(
        'A knowledge base is what the bot knows: notes you type, files and website pages. Make one per topic or product line, then add them to groups.',
      ),
      make(
        'div',
        'bot-split',
        make('div', 'bot-aside', list, button('New knowledge base', newKb)),
        make(
          'div',
          'bot-editor',
          field('Name', name),
          usedBy,
          field('Notes', notes),
          make('header', 'bot-row', heading('Files'), button('Add files', addFiles)),
          note('PDF, Word (.docx), PowerPoint (.pptx), Excel (.xlsx), text, Markdown, CSV or HTML.'),
          files,
          heading('Website pages'),
          make('div', 'bot-row', url, button('Add link', addUrl)),
          urls,
          make('div', 'bot-row', buildButton, size),
          results,
          deleteLink,
        ),
      ),
    ),
    render,
  }
}
