import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { l } from '../../../localization/index.ts'
import { swallow } from '../../../platform/debug.ts'
import { platform } from '../../../platform/index.ts'
import type { SiteClient } from '../../../platform/pages/siteClient.ts'
import type { NativeWindow } from '../../../platform/windows/nativeWindow.ts'
import { settings } from '../../settings/settings.ts'
import { userDataPath } from '../../util/program.ts'
import { secrets } from '../../util/secrets.ts'
import { noAddressText } from '../../util/serviceAddress.ts'
import { showMessageBox } from '../../windows/dialogs.ts'
import { sendToAllWindows } from '../../windows/windows.ts'
import { ask, type PasswordManager } from '../manager.ts'
import { lockhavenUrl } from './lockhavenUrl.ts'
import { openPinFile } from './pinFile.ts'
import { openVault } from './vault.ts'

/** In memory only, and shared with no tab. */
const PARTITION = 'corvella-lockhaven'
const NO_ADDRESS = noAddressText('Lockhaven', 'LOCKHAVEN_URL')
/** The fill that has waited for the unlock comes first. */
const PIN_OFFER_DELAY = 400

const base = lockhavenUrl()
if (!base && process.env.LOCKHAVEN_URL) console.error('LOCKHAVEN_URL must be https (http only for localhost)')

let sessions = 0

async function withServer<Result>(work: (request: SiteClient) => Promise<Result>): Promise<Result> {
  if (!base) throw new Error(NO_ADDRESS)
  // One of its own for each session: the last one may still be being emptied.
  const partition = `${PARTITION}-${++sessions}`
  return platform.pages.withHiddenPage(partition, async page => work(await page.openSite(base)))
}

export const vault = await openVault({
  base,
  file: openPinFile(join(userDataPath, 'lockhavenPin'), secrets()),
  withServer,
  onState: state => sendToAllWindows('lockhaven:state', state),
})

async function unlockWithPin(window: NativeWindow, isUnexpected: boolean): Promise<boolean | 'master'> {
  let text = 'Enter your Lockhaven PIN (leave empty to use your master password):'
  for (;;) {
    const typed = await ask(window, {
      text,
      values: [{ id: 'pin', type: 'password', placeholder: 'PIN' }],
      isUnexpected,
    })
    if (!typed) return false
    if (!typed.pin) return 'master'
    const answer = await vault
      .unlockPin(typed.pin.trim())
      .catch(({ message }) => ({ ok: false, error: message }))
    if (answer.ok) return true
    if ('needMaster' in answer) return 'master'
    text = `${answer.error} Enter your PIN (or leave empty for the master password):`
  }
}

async function askForCode(window: NativeWindow, refusal?: string): Promise<string | undefined> {
  const typed = await ask(window, {
    text: refusal
      ? `${refusal} Enter the 6-digit code again:`
      : 'Enter the 6-digit code from your authenticator app:',
    values: [{ id: 'code', type: 'text', placeholder: '123456' }],
  })
  return typed?.code?.trim()
}

async function unlockWithMaster(window: NativeWindow, isUnexpected: boolean): Promise<boolean> {
  let text = 'Sign in to Lockhaven to fill saved logins:'
  for (;;) {
    const typed = await ask(window, {
      text,
      values: [
        {
          id: 'email',
          type: 'email',
          placeholder: 'Email',
          value: String(settings.get('lockhavenEmail') ?? ''),
        },
        { id: 'password', type: 'password', placeholder: l('password') },
      ],
      isUnexpected,
    })
    if (!typed?.email || !typed.password) return false
    const email = typed.email.trim()
    settings.set('lockhavenEmail', email)
    try {
      return await vault.unlock(email, typed.password, refusal => askForCode(window, refusal))
    } catch (error) {
      text = `${(error as Error).message || 'Could not unlock Lockhaven.'} Try again:`
    }
  }
}

async function offerPin(window: NativeWindow): Promise<void> {
  let text =
    'Set a PIN (4 to 8 digits, 6 or more recommended). You will only need the PIN from now on, even after restarting ' +
    'Corvella, until you sign out of Lockhaven. Leave empty to skip:'
  for (;;) {
    const typed = await ask(window, {
      text,
      values: [
        { id: 'pin', type: 'password', placeholder: 'New PIN' },
        { id: 'again', type: 'password', placeholder: 'Repeat PIN' },
      ],
    })
    if (!typed?.pin) return
    const answer =
      typed.pin === typed.again
        ? await vault.setPin(typed.pin.trim())
        : { ok: false, error: 'The two PINs did not match.' }
    if (answer.ok) return
    text = `${answer.error} Try again (or leave empty to skip):`
  }
}

export const lockhaven: PasswordManager = {
  name: 'Lockhaven',
  checkIfConfigured: async () => true,
  isUnlocked: () => vault.state().unlocked,
  getSuggestions: async hostname => vault.suggestions(hostname),

  async unlock(window, isUnexpected = false) {
    if (!base) {
      await showMessageBox({ parent: window, type: 'info', message: NO_ADDRESS, buttons: ['OK'] })
      return false
    }
    const { unlocked, pinSet } = vault.state()
    if (unlocked) return true
    const withPin = pinSet ? await unlockWithPin(window, isUnexpected) : 'master'
    if (withPin !== 'master') return withPin
    if (!(await unlockWithMaster(window, isUnexpected))) return false
    sleep(PIN_OFFER_DELAY)
      .then(() => offerPin(window))
      .catch(swallow)
    return true
  },
}
