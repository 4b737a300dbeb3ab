import { ipc, startRecord } from '../util/ipc.ts'

let isEnabled = false

function set(enabled: boolean): void {
  isEnabled = enabled
  document.body.classList.toggle('is-focus-mode', enabled)
}

/**
 * While it is on, no command of the user opens or closes tabs or goes to another task; links still open theirs. The View
 * menu switches it for all windows.
 */
export const focusMode = {
  enabled: (): boolean => isEnabled,
  /** Whether it is on. The user is told then why nothing happens. */
  refuses(): boolean {
    if (isEnabled) ipc.send('showFocusModeDialog2')
    return isEnabled
  },
}

export const unlessFocused =
  <Args extends unknown[]>(run: (...args: Args) => void) =>
  (...args: Args): void => {
    if (!focusMode.refuses()) run(...args)
  }

set(startRecord.isFocusMode)
ipc.on('enterFocusMode', () => set(true))
ipc.on('exitFocusMode', () => set(false))
