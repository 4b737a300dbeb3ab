import { clock } from '../../ext/clock/clock.ts'
import { filterEntries, isBad } from '../../ext/devtools/entries.ts'
import {
  type LogAnswer,
  type NetworkEntry,
  type NetworkUpdate,
  PRIVATE_NOTICE,
  RING,
  TYPES,
} from '../../messages/devtools.ts'
import { make } from '../elements/make.ts'
import { smallButton } from '../elements/smallButton.ts'
import { textField } from '../elements/textField.ts'
import { swallow } from '../util/debug.ts'
import { ipc } from '../util/ipc.ts'
import { plural } from '../util/plural.ts'
import { live } from './controls.ts'
import { requestDetails } from './requestDetails.ts'
import { requestTable } from './requestTable.ts'

function checkBox(caption: string, title: string) {
  const box = Object.assign(make('input'), { type: 'checkbox' })
  return { box, label: Object.assign(make('label', '', box, caption), { title }) }
}

function noticeOf(info: LogAnswer | undefined, held: number): string {
  if (!info) return ''
  if (info.isPrivate) return PRIVATE_NOTICE
  if (!info.enabled) return 'Capture is off. Turn on Capture and reload the page to record requests.'
  if (!info.capturing && held === 0)
    return 'This page is not captured (browser pages and new tabs are skipped). Open a web page or reload.'
  return info.late
    ? `Captured since ${clock(info.since ?? 0)} (after the page loaded): reload for a full log.`
    : ''
}

function countOf(shown: NetworkEntry[], held: number): string {
  const { length } = shown
  const failed = shown.filter(isBad).length
  const whole = length === held ? '' : ` of ${held}`
  return `${plural(length, 'request')}${failed > 0 ? `, ${failed} failed` : ''}${whole}`
}

export function networkView() {
  let tabId: string | null = null
  let info: LogAnswer | undefined
  /** In the order of their ids. */
  let entries = new Map<number, NetworkEntry>()
  let selectedEntry: number | undefined
  let renderQueued = false

  const filter = textField({
    type: 'search',
    placeholder: 'Filter URL',
    ariaLabel: 'Filter requests by URL',
  })
  const type = make('select', 'field', new Option('All types', ''), ...TYPES.map(name => new Option(name)))
  type.ariaLabel = 'Request type'
  const errorsOnly = checkBox('Errors only', 'Status 400 and above, and failed requests')
  const preserve = checkBox('Preserve log', 'Keep requests of earlier page loads in this tab')
  const capture = checkBox('Capture', 'Record network requests of tabs (setting devNetworkCapture)')
  capture.box.role = 'switch'
  capture.box.className = 'switch small'
  const clear = smallButton('Clear', clearLog, { title: "Clear this tab's log" })
  const count = live(make('span', 'corv-dev-count'))
  const toolbar = make(
    'div',
    'corv-dev-toolbar',
    filter,
    type,
    errorsOnly.label,
    preserve.label,
    capture.label,
    clear,
    count,
  )
  const notice = make('p', 'corv-dev-notice')
  const table = requestTable(showDetails)
  const details = requestDetails(() => {
    showDetails(undefined)
    table.focus()
  })

  function renderNetwork(): void {
    renderQueued = false
    const ofLoad = [...entries.values()].filter(({ docId }) => preserve.box.checked || docId === info?.docId)
    const filters = { urlContains: filter.value.trim(), type: type.value, failedOnly: errorsOnly.box.checked }
    const shown = filterEntries(ofLoad, filters)
    notice.textContent = tabId ? noticeOf(info, entries.size) : 'No tab selected.'
    details.show(entries.get(selectedEntry ?? 0))
    table.draw(shown, selectedEntry)
    count.textContent = countOf(shown, entries.size)
  }

  function queueRender(): void {
    if (!renderQueued) requestAnimationFrame(renderNetwork)
    renderQueued = true
  }

  function showDetails(id: number | undefined): void {
    selectedEntry = id
    queueRender()
  }

  function empty(): void {
    entries.clear()
    showDetails(undefined)
  }

  async function reload(): Promise<void> {
    const asked = tabId
    const answer = asked
      ? await ipc.invoke('devtools:get-log', { tabId: asked, filters: {} }).catch(swallow)
      : undefined
    if (asked !== tabId) return
    info = answer
    entries = new Map(answer?.entries.map(entry => [entry.id, entry]))
    capture.box.checked = answer?.enabled ?? true
    queueRender()
  }

  async function clearLog(): Promise<void> {
    if (tabId && (await ipc.invoke('devtools:clear-log', { tabId }).catch(swallow))) empty()
  }

  function onUpdate(update: NetworkUpdate): void {
    if (update.tabId !== tabId) return
    if (update.reset) empty()
    // A late change of an entry that the log has dropped would come in at the wrong end.
    const [oldest = 0] = entries.keys()
    for (const entry of update.entries) if (entry.id >= oldest) entries.set(entry.id, entry)
    for (const id of entries.keys()) if (entries.size > RING) entries.delete(id)
    // With a new page load, what the notice says may have come to an end.
    if (update.docId === info?.docId) queueRender()
    else reload()
  }

  toolbar.addEventListener('input', queueRender)
  capture.box.addEventListener('change', () =>
    ipc.invoke('devtools:set-capture', capture.box.checked).catch(swallow).then(reload),
  )
  ipc.on('devtools:network-update', onUpdate)

  return {
    content: [toolbar, notice, table.element, details.element],
    render: queueRender,

    /** Without a tab no updates come. */
    follow(followed: string | null): void {
      if (followed !== tabId) empty()
      tabId = followed
      ipc.send('devtools:subscribe', { tabId })
      reload()
    },
  }
}
