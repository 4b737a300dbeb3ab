import { l } from '../../localization/index.ts'
import { handle } from '../../platform/router.ts'
import { showMessageBox } from './dialogs.ts'
import { focusMode } from './focusMode.ts'

/** The windows hide their tabs first, and explain it then. */
const TABS_HIDE = 16

function explain(detail: string): void {
  showMessageBox({ type: 'info', message: l('isFocusMode'), detail, buttons: [l('closeDialog')] })
}

/** Switches the focus mode for the windows, and says why it refuses an action. */
export function initialize(): void {
  handle('toggleFocusMode', () => {
    focusMode.toggle()
    if (!focusMode.isEnabled) return
    setTimeout(() => explain(`${l('focusModeExplanation1')} ${l('focusModeExplanation2')}`), TABS_HIDE)
  })
  handle('showFocusModeDialog2', () => explain(l('focusModeExplanation2')))
}
