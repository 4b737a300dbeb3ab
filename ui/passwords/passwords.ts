import { BUILT_IN } from '../../ext/settings/passwords.ts'
import { TOOL_MANAGERS } from '../../messages/passwords.ts'
import { onSelectedTab } from '../tabState/tabState.ts'
import { commandBus } from '../util/commandBus.ts'
import { ipc } from '../util/ipc.ts'
import { settings } from '../util/settings/settings.ts'
import { webviews } from '../webviews/webviews.ts'
import { keybindings } from '../windows/keybindings.ts'
import { statistics } from '../windows/statistics.ts'
import { chosenManager } from './choices.ts'
import { lockhavenButton } from './lockhavenButton.ts'

const showPasswords = async () => (await import('./passwordViewer.ts')).passwordViewer.show()

const fillPassword = onSelectedTab(tabId => webviews.call(tabId, 'send', 'password-autofill-shortcut'))

/** Opens the set-up when the chosen manager's tool can't be used. */
async function checkSettings(): Promise<void> {
  const name = TOOL_MANAGERS.find(each => each === chosenManager())
  const setup = name && (await ipc.invoke('passwordSetup:check', name))
  if (!setup) return
  const { showSetupDialog } = await import('./setupDialog.ts')
  if (chosenManager() === name) showSetupDialog(setup)
}

/** The window's part in saved logins: buttons, the save bar and dialogs. Pages are answered by the main process. */
export const passwords = {
  initialize(): void {
    const button = document.getElementById('passwords-button')!
    button.title = `Saved passwords${keybindings.hint('showPasswords')}`
    button.addEventListener('click', showPasswords)
    commandBus.handle('showPasswords', showPasswords)
    keybindings.defineShortcut('showPasswords', showPasswords)
    webviews.bindIPC('showCredentialList', showPasswords)
    keybindings.defineShortcut('fillPassword', fillPassword)

    ipc.handle('askForPin', async ({ isUnexpected }) => {
      const { passwordPin } = await import('./passwordPin.ts')
      return passwordPin.open('unlock', isUnexpected)
    })
    ipc.on('offerToSavePassword', async credential => {
      const { showCaptureBar } = await import('./passwordCapture.ts')
      showCaptureBar(credential)
    })
    ipc.on('passwordIsSaved', async account => {
      const { withdrawOffer } = await import('./passwordCapture.ts')
      withdrawOffer(account)
    })

    settings.listen('passwordManager', () => {
      button.hidden = chosenManager() !== BUILT_IN
      checkSettings().catch(error => console.error('The password manager could not be checked:', error))
    })
    lockhavenButton.initialize()
    statistics.registerGetter('passwordManager', chosenManager)
  },
}
