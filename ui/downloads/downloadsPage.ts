import { debounce } from '../../ext/timing.ts'
import type { DownloadEntry, OpenQuestion } from '../../messages/downloads.ts'
import { button } from '../elements/dialog.ts'
import { reported } from '../elements/dialogParts.ts'
import { make } from '../elements/make.ts'
import { placeChildren } from '../elements/placeChildren.ts'
import { textField } from '../elements/textField.ts'
import { ipc, refusal } from '../util/ipc.ts'
import { plural } from '../util/plural.ts'
import { confirmBox } from '../windows/confirmBox.ts'
import { makeOverlay } from '../windows/houseOverlay.ts'
import { keybindings } from '../windows/keybindings.ts'
import { actionButton, createRow, type RowAction, shapeOf, updateRow } from './downloadRow.ts'
import { requestOpen, showItem } from './requests.ts'

const REFRESH_DELAY = 150

type Confirmation = OpenQuestion & { id: string }

const search = textField({
  type: 'search',
  placeholder: 'Search downloads',
  ariaLabel: 'Search downloads by file name or address',
})
const clear = button('Clear all', askToClear, 'carbon:trash-can')
const status = make('p', 'corv-dl-status')
const list = make('ul', 'corv-sd-list corv-dl-list')

/** Absent while the first list is on its way. */
let items: DownloadEntry[] | undefined
let error: string | undefined
/** The question before a program opens, or before the list is cleared. */
let confirm: Confirmation | undefined
let clearing = false
let loadSeq = 0
/** What the list holds, by all that it was drawn from. A change notice leaves the rest as it is, focus included. */
let drawn = new Map<string, HTMLElement>()

const ov = makeOverlay({
  id: 'corv-downloads',
  icon: 'carbon:download',
  title: 'Downloads',
  sub: 'Everything this profile downloaded in normal tabs (the last 1,000). Removing an entry keeps the file.',
  wide: true,
  className: 'is-tall corv-dl-card',
  onClose() {
    items = error = confirm = undefined
    clearing = false
    loadSeq++
    drawn.clear()
    list.replaceChildren()
  },
})

const rowOf = (id: string | undefined) => list.querySelector<HTMLElement>(`[data-id="${id}"]`)
const buttonOf = (id: string | undefined, action: string | undefined) =>
  rowOf(id)?.querySelector<HTMLElement>(`[data-action="${action}"]`)

function focusOn(element?: HTMLElement | null): void {
  if (ov.isOpen()) (element ?? search).focus()
}

async function load(): Promise<void> {
  if (!ov.isOpen()) return
  const seq = ++loadSeq
  const answer = await ipc.invoke('dl:list').catch(refusal)
  if (seq !== loadSeq) return
  if (answer.ok) items = answer.items
  error = answer.ok ? undefined : answer.error || 'Could not read the download history.'
  renderList()
}

const scheduleRefresh = debounce(load, REFRESH_DELAY)

function cancelConfirm(): void {
  const id = confirm?.id
  confirm = undefined
  clearing = false
  renderList()
  focusOn(buttonOf(id, 'open'))
}

function askToClear(): void {
  clearing = true
  renderList()
  focusOn(list.querySelector('button'))
}

async function clearAll(): Promise<void> {
  clearing = false
  await reported(ipc.invoke('dl:clear'), 'Could not clear the list.')
  await load()
  focusOn(search)
}

async function openItem(id: string, token?: string): Promise<void> {
  const answer = await requestOpen(id, token)
  if (!ov.isOpen()) return
  confirm = 'needsConfirm' in answer ? { id, ...answer } : undefined
  renderList()
  if (confirm) focusOn(buttonOf(id, 'confirm-yes'))
  if ('missing' in answer) await load()
}

const ACTIONS: Record<RowAction, (id: string) => Promise<unknown>> = {
  open: openItem,
  show: showItem,
  async retry(id) {
    await reported(ipc.invoke('dl:retry', id), 'Could not retry the download.')
    await load()
    // By now the question for the file's place may lie above.
    if (ov.body.contains(document.activeElement)) focusOn(search)
  },
  async cancel(id) {
    await reported(ipc.invoke('dl:cancel', id), 'Could not cancel the download.')
    scheduleRefresh()
  },
  async remove(id) {
    const row = rowOf(id)
    const neighbour = (row?.nextElementSibling ?? row?.previousElementSibling) as HTMLElement | null
    await reported(ipc.invoke('dl:remove', id), 'Could not remove it.')
    if (confirm?.id === id) confirm = undefined
    await load()
    focusOn(buttonOf(neighbour?.dataset.id, 'remove'))
  },
}

function withOpenQuestion(row: HTMLElement, { id, token, name, ext }: Confirmation): HTMLElement {
  const box = confirmBox(
    'Open a program?',
    `${name} is a program or script (.${ext}). It can change your computer. Open it only if you trust where it came from.`,
    actionButton('Cancel', 'confirm-no', cancelConfirm),
    actionButton('Open anyway', 'confirm-yes', () => openItem(id, token), true),
  )
  box.classList.add('corv-dl-confirm')
  row.classList.add('is-confirming')
  row.dataset.id = id
  row.append(box)
  return row
}

function clearQuestion(text: string): HTMLElement {
  const box = confirmBox(
    'Clear all downloads',
    text,
    actionButton('Cancel', 'clear-no', cancelConfirm),
    actionButton('Remove all', 'clear-yes', clearAll, true),
  )
  box.classList.add('corv-dl-clear-confirm')
  return make('li', '', box)
}

/** Fills the status line and gives the list's items, each by a key and the way to make it. */
function drawItems(keep: (key: string, create: () => HTMLElement) => HTMLElement): void {
  const note = (text: string, className = '') =>
    keep(text, () => make('li', `corv-sd-empty ${className}`, text))
  if (error || !items) {
    status.textContent = ''
    clear.disabled = true
    note(error ?? 'Loading downloads...', error && 'is-error')
    return
  }
  const words = search.value.trim()
  const sought = words.toLowerCase()
  const shown = items.filter(({ name, url }) => [name, url].some(text => text.toLowerCase().includes(sought)))
  const running = items.filter(({ state }) => state === 'progressing').length
  const finished = items.length - running
  const all = plural(items.length, 'download')
  const summary = words
    ? `${plural(shown.length, 'match', 'matches')} of ${all}`
    : `${all}${running ? ` (${running} in progress)` : ''}`
  if (status.textContent !== summary) status.textContent = summary
  clear.disabled = finished === 0
  clearing &&= finished > 0

  if (clearing) {
    const rest = running ? ' Downloads in progress stay.' : ''
    const text = `Remove all ${plural(finished, 'finished download')} from this list? The files stay on disk.${rest}`
    keep(text, () => clearQuestion(text))
  }
  const asked = confirm
  // A private tab's download is in no list.
  if (asked && !items.some(({ id }) => id === asked.id)) {
    keep(asked.token, () => withOpenQuestion(make('li', 'corv-sd-item corv-dl-item'), asked))
  }
  if (items.length === 0) note('No downloads yet. Files you download in normal tabs are listed here.')
  else if (shown.length === 0) note(`No downloads match "${words}".`)
  for (const entry of shown) {
    const question = asked?.id === entry.id ? asked : undefined
    const row = keep(`${entry.id} ${shapeOf(entry)} ${question?.token}`, () => {
      const plain = createRow(entry, action => ACTIONS[action](entry.id))
      return question ? withOpenQuestion(plain, question) : plain
    })
    updateRow(row, entry)
  }
}

function renderList(): void {
  if (!ov.isOpen()) return
  const focused = list.querySelector<HTMLElement>(':focus')
  const id = focused?.closest<HTMLElement>('[data-id]')?.dataset.id
  const before = drawn
  drawn = new Map()
  drawItems((key, create) => {
    const element = before.get(key) ?? create()
    drawn.set(key, element)
    return element
  })
  placeChildren(list, [...drawn.values()])
  ov.confirming = clearing || confirm ? cancelConfirm : undefined
  if (!focused || focused === document.activeElement) return
  focusOn(buttonOf(id, focused.dataset.action) ?? rowOf(id)?.querySelector('button'))
}

/** The list of what the normal tabs have downloaded. */
export const downloadsPage = {
  /** With a question, the user is asked before a program opens. */
  async open(question?: Confirmation): Promise<void> {
    if (!ov.isOpen()) {
      ov.show()
      search.value = ''
      ov.body.append(make('div', 'corv-sd-toolbar', search, clear), status, list)
      renderList()
      ov.focusFirst()
    }
    confirm = question ?? confirm
    await load()
    if (question) focusOn(buttonOf(question.id, 'confirm-no'))
  },

  toggle: (): unknown => (ov.isOpen() ? ov.close() : downloadsPage.open()),
}

search.dataset.autofocus = ''
search.addEventListener('input', renderList)
status.role = 'status'
list.ariaLabel = 'Downloads'
ipc.on('corvDownloadsChanged', () => ov.isOpen() && scheduleRefresh())
keybindings.defineInDialog('showDownloads', '#corv-downloads', ov.close)
