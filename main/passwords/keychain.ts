import { join } from 'node:path'
import writeFileAtomic from 'write-file-atomic'
import { BUILT_IN } from '../../ext/settings/passwords.ts'
import type { Credential } from '../../messages/passwords.ts'
import type { NativeWindow } from '../../platform/windows/nativeWindow.ts'
import { userDataPath } from '../util/program.ts'
import { secrets } from '../util/secrets.ts'
import { showSaveDialog } from '../windows/dialogs.ts'
import { openTextFile } from '../windows/textFile.ts'
import { sendToAllWindows } from '../windows/windows.ts'
import { openCredentialStore } from './credentialStore.ts'
import { domainOf } from './hosts.ts'
import type { PasswordManager } from './manager.ts'
import { openPin } from './pin.ts'
import { rememberPassword } from './redaction.ts'

const CSV_FILES = [
  { name: 'CSV', extensions: ['csv'] },
  { name: 'All Files', extensions: ['*'] },
]

const store = openCredentialStore(join(userDataPath, 'passwordStore'), secrets())

export const corvellaPasswordPin = openPin(join(userDataPath, 'passwordPin.json'), unlocked =>
  sendToAllWindows('passwordPin:state', { unlocked }),
)

/** The browser's own manager: the store behind its PIN. */
export const keychain: PasswordManager = {
  name: BUILT_IN,
  checkIfConfigured: async () => true,
  isUnlocked: () => corvellaPasswordPin.unlocked,
  unlock: (window, isUnexpected = false) => window.ask('askForPin', { isUnexpected }).catch(() => false),
  async getSuggestions(hostname, _auto, place) {
    const credentials = await getAllCredentials()
    const own = credentials?.filter(({ domain }) => domain === place)
    // Those of all ports of this computer were once kept as one.
    return own?.length === 0 ? credentials?.filter(({ domain }) => domain === domainOf(hostname)) : own
  },
}

/** A dialog can stay open for longer than the idle time. */
async function requirePin(window: NativeWindow): Promise<void> {
  if (!corvellaPasswordPin.isUnlocked() && !(await keychain.unlock(window)))
    throw new Error('Saved passwords are locked')
}

export const getAllCredentials = async (): Promise<Credential[] | null> =>
  corvellaPasswordPin.isUnlocked() ? store.list() : null

export function saveCredential({ domain, username, password }: Credential): Promise<void> {
  // A page may keep the address of the form that it was sent with.
  rememberPassword(password)
  return store.add([{ domain, username, password }])
}

export async function deleteCredential(credential: Credential, window: NativeWindow): Promise<void> {
  await requirePin(window)
  await store.remove(credential)
}

export async function importCredentials(window: NativeWindow): Promise<number | undefined> {
  const text = await openTextFile(window, CSV_FILES)
  if (text === undefined) return undefined
  const credentials = (await import('./csv.ts')).readCredentials(text)
  if (credentials.length === 0) return 0
  await requirePin(window)
  await store.add(credentials)
  return credentials.length
}

/** Not as a download, which would leave the text in the engine's folders. */
export async function exportCredentials(window: NativeWindow): Promise<number | undefined> {
  await requirePin(window)
  const credentials = await store.list()
  if (credentials.length === 0) return 0
  const path = await showSaveDialog({ parent: window, defaultPath: 'credentials.csv' })
  if (path === undefined) return undefined
  const text = (await import('./csv.ts')).writeCredentials(credentials)
  await writeFileAtomic(path, text, { mode: 0o600 }).catch(({ code, message }: NodeJS.ErrnoException) => {
    throw new Error(`Could not write that file (${code ?? message}).`)
  })
  return credentials.length
}
