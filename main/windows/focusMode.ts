import { sendToAllWindows } from './windows.ts'

let isEnabled = false

/** No new tabs and no other tasks, in all windows, until it is switched off. */
export const focusMode = {
  get isEnabled(): boolean {
    return isEnabled
  },

  toggle(): void {
    isEnabled = !isEnabled
    sendToAllWindows(isEnabled ? 'enterFocusMode' : 'exitFocusMode')
  },
}
