import { tasks } from '../tabState/tabState.ts'
import { ipc } from '../util/ipc.ts'
import { openTabs } from './openTabs.ts'

const CHANGE_HINT_GAP = 10_000
const FOCUS_HINT_GAP = 60_000

let nextChangeHint = 0
let isChangeHintDue = false
let nextFocusHint = 0

/** The first change of a burst is told at once, and all others together when the gap has passed. */
function onTabChange(): void {
  if (isChangeHintDue) return
  isChangeHintDue = true
  setTimeout(
    () => {
      isChangeHintDue = false
      nextChangeHint = performance.now() + CHANGE_HINT_GAP
      ipc.send('sync:localChanged', { collection: 'tabs' })
    },
    Math.max(0, nextChangeHint - performance.now()),
  )
}

function onFocus(): void {
  if (performance.now() < nextFocusHint) return
  nextFocusHint = performance.now() + FOCUS_HINT_GAP
  ipc.send('sync:windowFocus')
}

/** Tells the main process, where sync runs, of the open tabs, which live here. */
export const tabsBridge = {
  initialize(): void {
    ipc.handle('sync:tabs', () => openTabs(tasks.getStringifyableState().tasks))
    tasks.on('tab-added', onTabChange)
    tasks.on('tab-destroyed', onTabChange)
    tasks.on('tab-updated', (...[, key]) => {
      if (key === 'url' || key === 'title') onTabChange()
    })
    ipc.on('windowFocus', onFocus)
  },
}
