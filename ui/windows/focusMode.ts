import { ipc, startRecord } from '../util/ipc.ts'

let isEnabled = false

function set(enabled: boolean): void {
  isEnabled = enabled
  document.body.classList.toggle('is-focus-mode', enabled)
}

/** While it is on, nothing opens or closes tabs or goes to another task. The View menu switches it for all windows. */
export const focusMode = {
  enabled: (): boolean => isEnabled,
  /** Tells the user why nothing happens. */
  warn: (): void => ipc.send('showFocusModeDialog2'),
}

set(startRecord.isFocusMode)
ipc.on('enterFocusMode', () => set(true))
ipc.on('exitFocusMode', () => set(false))
