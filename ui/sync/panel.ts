import { confirmView, unavailableView } from './accountViews.ts'
import { overlay, showPanel, showView, updateView, type View } from './frame.ts'
import { createView, unlockView } from './passphraseViews.ts'
import { hideSetupNotice } from './setupNotice.ts'
import { reviewBotSetup, signedInView } from './signedInView.ts'
import { signInView } from './signInView.ts'
import { isStatusKnown, loadStatus, onStatus, status } from './syncStatus.ts'

type MakeView = () => View

const onView: MakeView = () => signedInView(panel.open)

/** The maker of the view that is shown. */
let shown: MakeView | undefined

function wantedView(): MakeView {
  switch (status.state) {
    case 'unavailable':
      return unavailableView
    case 'confirm-account':
      return confirmView
    case 'needs-passphrase':
      return status.passphraseMode === 'create' ? createView : unlockView
    case 'signed-out':
      return signInView
    default:
      return onView
  }
}

/** A view stays as long as it is the right one, with all that was typed in it. */
function render(): void {
  if (!overlay.isOpen()) return
  const wanted = wantedView()
  if (wanted === shown && overlay.body.hasChildNodes()) updateView()
  else {
    shown = wanted
    showView(wanted())
  }
}

onStatus(render)

export const panel = {
  async open(): Promise<void> {
    hideSetupNotice()
    const loaded = loadStatus()
    if (!isStatusKnown()) await loaded
    showPanel()
    render()
  },

  async reviewBotSetup(): Promise<void> {
    await panel.open()
    await reviewBotSetup()
  },
}
