import type { AwakeReason } from '../../messages/sleepingTabs.ts'
import type { SnapshotAnswer } from '../../messages/taskManager.ts'
import { button } from '../elements/dialog.ts'
import { make } from '../elements/make.ts'
import { toast } from '../elements/toast.ts'
import { sleepingTabs } from '../sleepingTabs/sleepingTabs.ts'
import { tabs, tasks } from '../tabState/tabState.ts'
import { browserUI } from '../tabs/browserUI.ts'
import { ipc, refusal } from '../util/ipc.ts'
import { plural } from '../util/plural.ts'
import { tabRecord } from '../webviews/webviews.ts'
import { confirmBox } from '../windows/confirmBox.ts'
import { makeOverlay } from '../windows/houseOverlay.ts'
import { keybindings } from '../windows/keybindings.ts'
import { buildModel, fmtMem, type ModelRow, savedEstimate } from './model.ts'
import { createProcessGrid, setText } from './processGrid.ts'
import { allTabs, isAsleep } from './windowTabs.ts'

const POLL_MS = 2000
const QUICK_REFRESH = 150
/** The tab of an ended process gets its crash page meanwhile. */
const AFTER_END = 400
/** A page and the window can both report one press of the shortcut. */
const SAME_PRESS = { afterOpening: 400, afterClosing: 500 }

const BROWSER_KINDS: readonly ModelRow['kind'][] = ['browser', 'gpu', 'utility', 'ui', 'service', 'system']

const SLEEP_REASON_TEXT: Partial<Record<AwakeReason, string>> = {
  'on screen': 'it is the tab on screen',
  'internal page': 'browser pages do not sleep',
  'private tab': 'private tabs do not sleep',
  'pinned tab': 'it is pinned',
  'playing audio': 'it is playing audio',
  'split view pane': 'it is in split view',
  'already asleep': 'it is already asleep',
  gone: 'it was closed',
}

const totals = make('span', 'corv-tm-totals')
const saving = make('span', 'corv-tm-saving')
const status = make('p', 'corv-tm-status')
const hint = make('p', 'corv-tm-hint')
const sleepButton = button('Sleep tab', sleepSelected, 'carbon:asleep')
const endButton = button('End process', askEnd, 'carbon:stop-filled-alt')
const actions = make('div', 'corv-tm-actions', hint, sleepButton, endButton)
const grid = createProcessGrid({ onSelect: updateActions, goTo, askEnd })

let confirming: { key: string; box: HTMLElement } | undefined
let timer: ReturnType<typeof setTimeout> | undefined
/** When the timer ends; infinite while none runs. */
let due = Number.POSITIVE_INFINITY
let inFlight: Promise<void> | undefined
let ignoresShortcutUntil = 0

const ov = makeOverlay({
  id: 'corv-task-manager',
  icon: 'carbon:activity',
  title: 'Task manager',
  sub: 'Memory and CPU of every Corvella process. Updates every 2 seconds while open.',
  wide: true,
  className: 'is-tall corv-tm-card',
  onClose() {
    stopTimer()
    confirming = undefined
  },
})

function stopTimer(): void {
  clearTimeout(timer)
  due = Number.POSITIVE_INFINITY
}

/** An earlier refresh that is already planned stays. */
function refreshIn(delay: number): void {
  if (!ov.isOpen() || due <= Date.now() + delay) return
  stopTimer()
  due = Date.now() + delay
  timer = setTimeout(refresh, delay)
}

function refresh(): Promise<void> {
  stopTimer()
  inFlight ??= poll().finally(() => {
    inFlight = undefined
    refreshIn(POLL_MS)
  })
  return inFlight
}

const sleepingNow = () => allTabs().filter(isAsleep)

async function poll(): Promise<void> {
  const sleeping = sleepingNow().map(({ id }) => id)
  const answer = await ipc.invoke('taskman:snapshot', { sleeping }).catch(refusal)
  if (!ov.isOpen()) return
  status.classList.toggle('is-error', !answer.ok)
  if (answer.ok) render(answer)
  else setText(status, `Could not read the processes: ${answer.error.replace(/\.$/, '') || 'no answer'}.`)
}

function render(answer: SnapshotAnswer): void {
  const { rows, total, platform } = answer
  const sleeping = sleepingNow()
  grid.show(buildModel(answer, { get: tabRecord, selectedId: tabs.getSelected(), sleeping }))
  if (confirming && !grid.has(confirming.key)) cancelConfirm()

  const parts = [
    `Total memory ${fmtMem(total.memory)}`,
    `CPU ${total.cpu.toFixed(1)}%`,
    plural(rows.length, 'process', 'processes'),
    ...(sleeping.length > 0 ? [plural(sleeping.length, 'sleeping tab')] : []),
  ]
  setText(totals, parts.join(' · '))
  const saved = savedEstimate(
    answer,
    sleeping.map(({ id }) => id),
  )
  const amount = saved ? `about ${fmtMem(saved.bytes)} (estimate)` : 'not known yet'
  setText(saving, sleeping.length > 0 ? `Memory saved by sleeping tabs: ${amount}` : 'No sleeping tabs')
  saving.title = saved
    ? `What each sleeping tab used when it was last seen awake, or a typical tab's memory now when that is not known (${saved.known} measured, ${saved.guessed} estimated).`
    : ''
  setText(status, platform === 'win32' ? '' : 'Memory is the working set on this system.')
}

const reasonToStay = ({ tabIds }: ModelRow) =>
  tabIds.map(id => sleepingTabs.staticReason(tabRecord(id))).find(Boolean)

const isOfBrowser = ({ killable, kind }: ModelRow) => !killable && BROWSER_KINDS.includes(kind)

function hintFor(row: ModelRow): string {
  const { length } = row.tabIds
  if (row.killable && length > 1) return `This process runs ${length} tabs: ending it ends all of them.`
  if (isOfBrowser(row)) return 'Part of the browser itself: it cannot be ended here.'
  const reason = reasonToStay(row)
  if (reason) return `Can't sleep: ${SLEEP_REASON_TEXT[reason] ?? reason}.`
  return row.kind === 'sleeping' ? 'Sleeping tabs use no process. Select the tab to wake it.' : ''
}

function updateActions(): void {
  const row = grid.selected()
  sleepButton.disabled = !row?.tabIds.length || reasonToStay(row) !== undefined
  endButton.disabled = !row?.killable
  endButton.hidden = row !== undefined && isOfBrowser(row)
  setText(hint, row ? hintFor(row) : '')
}

function goTo(): void {
  const row = grid.selected()
  const tabId = row?.tabIds[0] ?? row?.sleepingTabId
  if (tabId === undefined || !tasks.getTaskContainingTab(tabId)) return
  ov.close()
  browserUI.goToTab(tabId)
}

async function sleepSelected(): Promise<void> {
  const onlyIds = grid.selected()?.tabIds ?? []
  // A button that is switched off would drop the keyboard.
  grid.focusSelected()
  sleepButton.disabled = true
  const result = await sleepingTabs.run({ ignoreAge: true, onlyIds })
  sleepingTabs.report(result, onlyIds.length === 1)
  if (!ov.isOpen()) return
  await refresh()
  const key = `sleep:${result.slept[0]}`
  if (ov.isOpen() && grid.has(key)) grid.select(key)
}

function consequenceOf({ tabIds, name }: ModelRow): string {
  if (tabIds.length === 0) return `${name} stops; Corvella starts the extension again when it is needed.`
  if (tabIds.length === 1)
    return `"${name.replace(/^(Private t|T)ab: /, '')}" shows an error page until you reload it.`
  return `It runs ${tabIds.length} tabs (${name} and others): each of them shows an error page until you reload it.`
}

function askEnd(): void {
  const row = grid.selected()
  if (!row?.killable) return
  cancelConfirm()
  const cancel = button('Cancel', cancelConfirm)
  const end = button('End process', () => endConfirmed(row.key))
  end.classList.add('primary')
  const text = `End this process? ${consequenceOf(row)}`
  confirming = { key: row.key, box: confirmBox(text, text, cancel, end) }
  ov.confirming = cancelConfirm
  actions.before(confirming.box)
  cancel.focus()
}

function cancelConfirm(): void {
  if (confirming?.box.contains(document.activeElement)) grid.focusSelected()
  confirming?.box.remove()
  confirming = ov.confirming = undefined
}

async function endConfirmed(key: string): Promise<void> {
  cancelConfirm()
  const answer = await ipc.invoke('taskman:end', key).catch(refusal)
  if (answer.ok) toast(`Process ${answer.pid} ended.`)
  else toast(answer.error || 'Could not end the process.', true)
  refreshIn(AFTER_END)
}

/** Every process of the browser with its memory and CPU. It asks for them only while it is open. */
export const taskManagerDialog = {
  open(): void {
    if (ov.isOpen()) return
    ov.show()
    ignoresShortcutUntil = Date.now() + SAME_PRESS.afterOpening
    totals.textContent = saving.textContent = ''
    status.textContent = 'Reading processes…'
    status.classList.remove('is-error')
    grid.show([])
    ov.body.append(make('div', 'corv-tm-summary', totals, saving), grid.element, status, actions)
    ov.focusFirst()
    refresh()
  },

  toggle(): void {
    if (Date.now() < ignoresShortcutUntil) return
    if (!ov.isOpen()) taskManagerDialog.open()
    else if (confirming) cancelConfirm()
    else {
      ignoresShortcutUntil = Date.now() + SAME_PRESS.afterClosing
      ov.close()
    }
  },
}

status.role = 'status'
hint.id = 'corv-tm-hint'
for (const each of [sleepButton, endButton]) each.setAttribute('aria-describedby', hint.id)
keybindings.defineInDialog('openTaskManager', '#corv-task-manager', taskManagerDialog.toggle)
tasks.on('tab-updated', (...[, key]) => {
  if (key === 'hasWebContents' || key === 'title') refreshIn(QUICK_REFRESH)
})
