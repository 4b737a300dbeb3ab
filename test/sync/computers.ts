import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { removeFolder } from '../../main/util/removeFolder.ts'
import type { SyncStatus } from '../../messages/sync.ts'
import { type Browser, startBrowser } from '../support/browser.ts'
import { invoke } from '../support/ipc.ts'
import { MAILBOX_PASSWORD } from '../support/syncServer.ts'
import { keepTrying } from '../support/wait.ts'

export const EMAIL = 'ada@quillpost.example'
export const PASSPHRASE = 'four words nobody guesses'

const WIDTH = 960

export const newProfile = (): string => mkdtempSync(join(tmpdir(), 'corvella-sync-'))
export const removeProfile = (path: string): void => removeFolder(path)

/** A computer whose window takes the left or the right half of the screen. */
export function startComputer(
  side: 'left' | 'right',
  userDataPath: string,
  serverAddress: string,
  environment: NodeJS.ProcessEnv = {},
): Promise<Browser> {
  const x = side === 'left' ? 0 : WIDTH
  const bounds = { x, y: 0, width: WIDTH, height: 1000, maximized: false }
  writeFileSync(join(userDataPath, 'windowBounds.json'), JSON.stringify(bounds))
  return startBrowser({ userDataPath, environment: { ...environment, CORVELLA_SYNC_URL: serverAddress } })
}

export async function openPanel(browser: Browser): Promise<void> {
  if (await browser.evaluate(`document.querySelector('#sync-panel')?.checkVisibility()`)) return
  await browser.click('#corv-profile-button')
  await browser.click('#corv-profile-sync')
  await browser.until(`document.querySelector('#sync-panel')?.checkVisibility()`)
}

/** With a click, after which the keyboard is this computer's. */
export async function closePanel(browser: Browser): Promise<void> {
  await browser.click('#sync-panel .house-close')
  await browser.until(`!document.querySelector('#sync-panel')`)
}

/**
 * Clicks what the panel may first have to scroll to, once it takes a click. On a busy computer the panel could scroll on
 * before the click has come, which would hit something else then.
 */
export async function press(browser: Browser, selector: string): Promise<void> {
  await browser.until(`(() => {
    const element = document.querySelector(${JSON.stringify(selector)})
    element?.scrollIntoView({ block: 'center' })
    if (!element || element.ariaDisabled === 'true') return false
    window.isPressed = false
    element.addEventListener('click', () => { window.isPressed = true }, { once: true })
    return true
  })()`)
  await browser.click(selector)
  await browser.until('window.isPressed')
}

/** Puts a text in place of what a field of the panel holds. */
export async function fill(browser: Browser, id: string, text: string): Promise<void> {
  await press(browser, `#${id}`)
  await browser.until(`document.hasFocus() && document.activeElement.id === '${id}'`)
  browser.press('ctrl+a')
  browser.type(text)
  await browser.until(`document.activeElement.value === ${JSON.stringify(text)}`)
}

/** Waits until the panel shows a text anywhere. */
export const panelSays = (browser: Browser, text: string): Promise<void> =>
  browser.until(`document.querySelector('#sync-panel').innerText.includes(${JSON.stringify(text)})`)

export async function signIn(browser: Browser, email = EMAIL, password = MAILBOX_PASSWORD): Promise<void> {
  await openPanel(browser)
  await fill(browser, 'sync-email', email)
  await fill(browser, 'sync-password', password)
  browser.press('Return')
}

export async function createPassphrase(browser: Browser, passphrase = PASSPHRASE): Promise<void> {
  await fill(browser, 'sync-pass-new', passphrase)
  await fill(browser, 'sync-pass-repeat', passphrase)
  await press(browser, '#sync-understand')
  await press(browser, '#sync-create')
}

export async function unlock(browser: Browser, passphrase = PASSPHRASE): Promise<void> {
  await fill(browser, 'sync-pass-unlock', passphrase)
  browser.press('Return')
}

export const statusOf = (browser: Browser): Promise<SyncStatus> => invoke(browser, 'sync:getStatus')

/** Waits until a run has ended well after this time, and nothing runs. */
export const isSynced = (browser: Browser, since = 0): Promise<SyncStatus> =>
  keepTrying('sync has finished', async () => {
    const status = await statusOf(browser)
    return status.state === 'idle' && Number(status.lastSync) > since ? status : undefined
  })

/** Ends with a run that has begun after the call. */
export const syncNow = (browser: Browser): Promise<{ ok: boolean; error?: string }> =>
  invoke(browser, 'sync:syncNow')

/** Signs in without the panel, and ends with the first run. */
export async function turnOn(browser: Browser, way: 'sync:setupPassphrase' | 'sync:unlock'): Promise<void> {
  await invoke(browser, 'sync:signIn', { email: EMAIL, password: MAILBOX_PASSWORD })
  await invoke(browser, way, { passphrase: PASSPHRASE })
  await isSynced(browser)
}
