import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import { openCard } from '../profiles/support.ts'
import { type Browser, startBrowser } from '../support/browser.ts'
import { MAILBOX_PASSWORD, startSyncServer } from '../support/syncServer.ts'
import { becomes } from '../support/wait.ts'
import { EMAIL, fill, PASSPHRASE, panelSays } from './computers.ts'

const NEW_PASSPHRASE = 'some other words that nobody guesses'
const IS_MARKED = `document.getElementById('corv-profile-button').title.endsWith('Sync needs attention')`

let server: Awaited<ReturnType<typeof startSyncServer>>
let browser: Browser

before(async () => {
  server = await startSyncServer()
  browser = await startBrowser()
})

after(async () => {
  await browser?.close()
  server?.close()
})

const focusIs = (id: string) => becomes(() => browser.evaluate('document.activeElement.id'), id)

/** Brings a control of the panel into sight and presses it with the keyboard. */
async function activate(id: string): Promise<void> {
  await browser.until(`document.getElementById('${id}')?.checkVisibility()`)
  await browser.evaluate(`document.getElementById('${id}').focus()`)
  browser.press('Return')
}

async function openByKeyboard(): Promise<void> {
  await openCard(browser)
  browser.press('Tab')
  await focusIs('corv-profile-sync')
  browser.press('Return')
}

async function signIn(): Promise<void> {
  await fill(browser, 'sync-email', EMAIL)
  browser.press('Tab')
  browser.type(MAILBOX_PASSWORD)
  browser.press('Return')
}

test('nothing is sent before the user names a server, and sync is turned on without a mouse', async () => {
  await openByKeyboard()
  await focusIs('sync-email')
  browser.type(EMAIL)
  browser.press('Return')
  await focusIs('sync-server-url')
  browser.type(server.address)
  browser.press('Return')
  await panelSays(browser, `Saved. Sync will use ${server.address}.`)
  assert.deepEqual(server.requests, [])

  await browser.evaluate(`document.getElementById('sync-email').focus()`)
  browser.press('Tab')
  browser.type(MAILBOX_PASSWORD)
  browser.press('Return')
  await focusIs('sync-pass-new')
  browser.type(PASSPHRASE)
  browser.press('Tab')
  browser.type('another')
  browser.press('Return')
  await panelSays(browser, 'The two passphrases are not the same.')
  await focusIs('sync-pass-repeat')
  browser.press('ctrl+a')
  browser.type(PASSPHRASE)
  browser.press('Tab', 'space', 'Return')
  await focusIs('sync-now')
  await panelSays(browser, 'Last synced just now')
})

test('a server that is away is told, marked on the profile button, and keeps nobody signed in', async () => {
  server.intervene = () => {
    throw new Error('away')
  }
  await activate('sync-now')
  await panelSays(browser, 'Could not reach the sync server. Trying again in')
  await browser.until(IS_MARKED)

  await activate('sync-signout')
  await focusIs('sync-signout-no')
  browser.press('Escape')
  await focusIs('sync-signout')
  browser.press('Return')
  await focusIs('sync-signout-no')
  await activate('sync-signout-yes')
  await panelSays(browser, 'Sync is off on this PC.')
  await browser.until(`!${IS_MARKED}`)
  browser.press('Escape')
  await focusIs('corv-profile-button')
})

test('the passphrase is changed and the data on the server deleted from the panel', async () => {
  server.intervene = undefined
  await openByKeyboard()
  await signIn()
  await focusIs('sync-pass-unlock')
  browser.type(PASSPHRASE)
  browser.press('Return')
  await focusIs('sync-now')

  const { keys } = server.accounts.get(EMAIL)!
  await browser.evaluate(`document.querySelector('#sync-sec-change-pass details').open = true`)
  await browser.evaluate(`document.getElementById('sync-change-current').focus()`)
  browser.type(PASSPHRASE)
  for (let time = 0; time < 2; time++) {
    browser.press('Tab')
    browser.type(NEW_PASSPHRASE)
  }
  browser.press('Return')
  await panelSays(browser, 'Passphrase changed. Your other PCs keep syncing.')
  assert.notEqual(server.accounts.get(EMAIL)!.keys!.wrapped_key, keys!.wrapped_key)

  await browser.evaluate(`document.getElementById('sync-delete-confirm').focus()`)
  browser.type(EMAIL.toUpperCase())
  browser.press('Return')
  await panelSays(browser, 'Your synced data was deleted from the server. Data on this PC stays.')
  assert.equal(server.accounts.get(EMAIL)?.keys, undefined)
})
