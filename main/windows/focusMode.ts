import { l } from '../../localization/index.ts'
import { handle } from '../../platform/router.ts'
import { showMessageBox } from './dialogs.ts'
import { sendToAllWindows } from './windows.ts'

/** The windows hide their tabs first, and explain it then. */
const TABS_HIDE = 16

let isEnabled = false

function explain(detail: string): void {
  showMessageBox({ type: 'info', message: l('isFocusMode'), detail, buttons: [l('closeDialog')] })
}

/** No new tabs and no other tasks, in all windows, until it is switched off. */
export const focusMode = {
  get isEnabled(): boolean {
    return isEnabled
  },

  toggle(): void {
    isEnabled = !isEnabled
    sendToAllWindows(isEnabled ? 'enterFocusMode' : 'exitFocusMode')
    if (!isEnabled) return
    setTimeout(() => explain(`${l('focusModeExplanation1')} ${l('focusModeExplanation2')}`), TABS_HIDE)
  },

  /** Says why an action is refused. */
  warn: (): void => explain(l('focusModeExplanation2')),
}

export function handleFocusModeMessages(): void {
  handle('showFocusModeDialog2', focusMode.warn)
}
