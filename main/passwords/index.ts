import { handle } from '../../platform/router.ts'
import { answerAll } from '../util/answers.ts'
import {
  answerRequest,
  handleReportedLogin,
  noteSentName,
  nothingIsFilled,
  takeSentName,
  unlock,
} from './autofill.ts'
import { activeManagerName, loadManager } from './registry.ts'

const keychain = () => import('./keychain.ts')
const pin = async () => (await keychain()).corvellaPasswordPin
const setup = () => import('./tools/setup.ts')
const vault = async () => (await import('./lockhaven/lockhaven.ts')).vault

function answerPages(): void {
  handle('password-autofill-check', async (_, sender) => {
    const { page, frameId } = sender
    const name = takeSentName(sender)
    if (name) await page.sendToFrame(frameId, 'password-name-before', name)
    // A field for the password alone gets the key only once it is known whose it is.
    if (activeManagerName()) await page.sendToFrame(frameId, 'password-autofill-enabled')
  })
  handle('password-name-sent', noteSentName)
  handle('password-autofill', answerRequest)
  handle('password-form-missing', (_, { page }) => nothingIsFilled(page))
  handle('password-form-filled', handleReportedLogin)
}

function answerWindows(): void {
  handle('credentialStoreGetCredentials', async () => (await keychain()).getAllCredentials())
  handle('credentialStoreSetPassword', async credential => (await keychain()).saveCredential(credential))
  handle('credentialStoreDeletePassword', async (credential, window) =>
    (await keychain()).deleteCredential(credential, window),
  )
  handle('credentialStoreImport', async (_, window) => (await keychain()).importCredentials(window))
  handle('credentialStoreExport', async (_, window) => (await keychain()).exportCredentials(window))

  handle('passwordPin:status', async () => (await pin()).status())
  answerAll('passwords', {
    'passwordPin:verify': async typed => (await pin()).verify(typed),
    'passwordPin:create': async typed => (await pin()).create(typed),
    'passwordPin:change': async ({ current, next }) => (await pin()).change(current, next),
  })
  handle('passwordPin:lock', async () => (await pin()).lock())

  handle('passwordSetup:check', async name => (await setup()).checkSetup(name))
  handle('passwordSetup:install', async (name, window) => (await setup()).installDroppedFile(name, window))
  handle('passwordSetup:signIn', async (name, window) => (await setup()).afterInstall(name, window))

  handle('lockhaven:status', async () => (await vault()).state())
  handle('lockhaven:requestUnlock', async (_, window) => {
    await unlock(await loadManager('Lockhaven'), window)
  })
  handle('lockhaven:lock', async () => (await vault()).lockSoft())
  handle('lockhaven:forget', async () => (await vault()).lock())
}

/** Saved logins: frames are answered from here, and a window gets passwords only for its bar and its dialog. */
export function initialize(): void {
  answerPages()
  answerWindows()
}
