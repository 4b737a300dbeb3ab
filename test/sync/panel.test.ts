import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import { openCard } from '../profiles/support.ts'
import { type Browser, startBrowser } from '../support/browser.ts'
import { MAILBOX_PASSWORD, startSyncServer } from '../support/syncServer.ts'
import { becomes } from '../support/wait.ts'
import { EMAIL, PASSPHRASE, panelSays } from './computers.ts'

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
/** Screen readers tell only what is added to a line that is there already. */
const ARE_LINES_HEARD = `[...document.querySelectorAll('#sync-panel [role=status]')].every(line => line.checkVisibility())`
/** Spares the test the long way by the Tab key. */
const moveTo = (id: string) => browser.evaluate(`document.getElementById('${id}').focus()`)

test('nothing is sent before the user names a server, and sync is turned on without a mouse', async () => {
  await openCard(browser)
  browser.press('Tab')
  await focusIs('corv-profile-sync')
  browser.press('Return')
  await focusIs('sync-email')
  browser.type(EMAIL)
  browser.press('Return')
  await focusIs('sync-server-url')
  browser.type('http://sync.example')
  browser.press('Return')
  await panelSays(browser, 'Use an https:// address with no path')
  browser.press('ctrl+a')
  browser.type(server.address)
  assert.deepEqual(server.requests, [])

  await moveTo('sync-password')
  browser.type(MAILBOX_PASSWORD)
  browser.press('Return')
  await focusIs('sync-pass-new')
  assert.ok(await browser.evaluate(ARE_LINES_HEARD))
  browser.type(PASSPHRASE)
  browser.press('Tab')
  browser.type('another')
  browser.press('Return')
  await panelSays(browser, 'The two passphrases are not the same.')
  await focusIs('sync-pass-repeat')
  browser.press('ctrl+a')
  browser.type(PASSPHRASE)
  await browser.until(`!document.getElementById('sync-panel').innerText.includes('not the same')`)
  browser.press('Tab', 'space', 'Return')
  await focusIs('sync-now')
  await panelSays(browser, 'Last synced just now')
})

test('Escape takes back a question before it closes the panel, and the typed address deletes the data', async () => {
  await moveTo('sync-signout')
  browser.press('Return')
  await focusIs('sync-signout-no')
  browser.press('Escape')
  await focusIs('sync-signout')
  browser.press('Escape')
  await browser.until(`!document.querySelector('dialog:modal')`)

  await openCard(browser)
  browser.press('Tab', 'Return')
  await focusIs('sync-now')
  assert.ok(server.accounts.get(EMAIL)?.keys)
  await moveTo('sync-delete-confirm')
  browser.type(EMAIL.toUpperCase())
  browser.press('Return')
  await panelSays(browser, 'Your synced data was deleted from the server. Data on this PC stays.')
  await focusIs('sync-password')
  assert.equal(server.accounts.get(EMAIL)?.keys, undefined)
})
