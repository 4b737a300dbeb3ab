import type { ExtensionList } from '../../messages/extensions.ts'
import { neighbours } from '../neighbours.ts'
import { oneAtATime } from '../util/overlap.ts'
import { userDataPath } from '../util/program.ts'
import { sendToAllWindows } from '../windows/windows.ts'
import { type ExtensionRecord, openStateFile, type State } from './state.ts'

const NOTICE_DELAY = 80

export let state: State
export let saveState: () => void
/** Extensions filter requests, or don't, for a whole run. */
export let isNetworkingActive = false

/** Since sync was last told. */
let isListSaved = false

export function readState(): void {
  const file = openStateFile(userDataPath)
  state = file.state
  saveState = () => {
    file.save()
    isListSaved = true
  }
  isNetworkingActive = state.extensionNetworking
}

export const record = (id: unknown): ExtensionRecord | null =>
  state.extensions.find(each => each.id === String(id)) ?? null

export const modes = (): Omit<ExtensionList, 'runtime' | 'runtimeError' | 'extensions'> => ({
  developerMode: state.developerMode,
  inspectBackgroundReady: state.developerMode,
  restartRequired: state.extensionNetworking !== isNetworkingActive,
  extensionNetworking: state.extensionNetworking,
  extensionNetworkingActive: isNetworkingActive,
})

let isNoticeDue = false

/**
 * Tells the windows, once for a burst of changes. Sync hears only of a list that was saved: each word to it starts a
 * whole run, and a button's badge can change with every page.
 */
export function changed(): void {
  if (isNoticeDue) return
  isNoticeDue = true
  setTimeout(() => {
    isNoticeDue = false
    sendToAllWindows('extensions:changed')
    if (isListSaved) neighbours.corvSyncNotify?.('extensions')
    isListSaved = false
  }, NOTICE_DELAY)
}

/** One operation at a time. One that runs here must never wait for another. */
export const exclusive = oneAtATime()
