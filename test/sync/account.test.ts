import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import type { Browser } from '../support/browser.ts'
import { invoke } from '../support/ipc.ts'
import { faults } from '../support/syncFaults.ts'
import { startSyncServer } from '../support/syncServer.ts'
import { becomes } from '../support/wait.ts'
import {
  closePanel,
  createPassphrase,
  EMAIL,
  isSynced,
  newProfile,
  openPanel,
  panelSays,
  press,
  removeProfile,
  startComputer,
  statusOf,
  syncNow,
} from './computers.ts'

const folder = newProfile()
let server: Awaited<ReturnType<typeof startSyncServer>>
let browser: Browser

before(async () => {
  server = await startSyncServer()
  browser = await startComputer('left', folder, server.address)
})

after(async () => {
  await browser?.close()
  server?.close()
  removeProfile(folder)
})

const IS_SIGN_ON_WINDOW = `document.title.includes('Sign in with Brimvale')`
const signOn = () => press(browser, '#sync-signin-brimvale')
const BUTTON = `document.getElementById('corv-profile-button')`

test("Brimvale's form signs in, and whoever is signed in there sees no window", async () => {
  await openPanel(browser)
  const standard = await browser.evaluate(`document.getElementById('sync-server-url').placeholder`)
  assert.equal(standard, server.address)
  await signOn()
  await (await browser.findWindow(IS_SIGN_ON_WINDOW)).click('#close-button')
  await panelSays(browser, 'The Brimvale sign-in window was closed before you finished.')

  await becomes(browser.countWindows, 1)
  await signOn()
  // The hidden page shows the same form.
  await browser.findPage('server=127.0.0.1', `document.hasFocus() && document.activeElement.name === 'email'`)
  browser.type(`${EMAIL}\n`)
  await panelSays(browser, 'Choose a sync passphrase')
  await createPassphrase(browser)
  await isSynced(browser)

  await press(browser, '#sync-signout')
  await press(browser, '#sync-signout-yes')
  await panelSays(browser, 'Sync is off on this PC.')
  await becomes(browser.countWindows, 1)
  server.signOn.failure = 'domain'
  await signOn()
  await panelSays(browser, 'This Brimvale account cannot use Corvella Sync.')
  server.signOn.failure = undefined
  const asked = server.requests.length
  await signOn()
  await panelSays(browser, 'Enter your sync passphrase')
  const places = server.requests.slice(asked).map(({ url }) => url.pathname)
  // A window would begin anew, and the code at the end must not travel any further.
  assert.equal(places.filter(place => place === '/auth/brimvale/start').length, 1)
  assert.ok(!places.includes('/auth/brimvale/done'))
})

test('a server that is gone is told, disturbs nothing, and gets the changes later', async () => {
  await press(browser, '#sync-pass-unlock')
  browser.type('four words nobody guesses\n')
  await isSynced(browser)
  server.intervene = faults.noConnection
  await invoke(browser, 'placesRequest', {
    action: 'updatePlace',
    pageData: { url: 'https://meanwhile.example/', title: 'Meanwhile', isBookmarked: true },
  })
  await press(browser, '#sync-now')
  await panelSays(browser, 'Could not reach the sync server. Trying again in')
  await browser.until(`${BUTTON}.dataset.syncAlert === '1'`)

  server.intervene = undefined
  const { bookmarks } = server.accounts.get(EMAIL)!.collections
  assert.equal(bookmarks!.rows.size, 0)
  // As the next try does by itself.
  assert.equal((await syncNow(browser)).ok, true)
  assert.equal(bookmarks!.rows.size, 1)
  await browser.until(`!${BUTTON}.dataset.syncAlert`)
  await browser.until(`!document.getElementById('sync-panel').innerText.includes('Could not reach')`)
  await press(browser, '#sync-now')
  await panelSays(browser, 'Synced.')

  // A run goes on to its end when sync is paused, and the user can change their mind meanwhile.
  let release = () => {}
  const hold = () => {
    const held = new Promise<void>(resolve => {
      release = resolve
    })
    server.intervene = faults.held(held)
  }
  hold()
  await press(browser, '#sync-now')
  await press(browser, '#sync-pause')
  await panelSays(browser, 'Resume')
  await press(browser, '#sync-pause')
  await panelSays(browser, 'Sync resumed.')
  release()
  await panelSays(browser, 'Synced.')

  // Whoever opens the panel anew meanwhile finds the same.
  const buttons = `[...document.querySelectorAll('#sync-now, #sync-pause')].map(each => each.innerText).join()`
  hold()
  const ended = syncNow(browser)
  await browser.until(`${buttons} === 'Syncing...,Pause'`)
  await press(browser, '#sync-pause')
  await browser.until(`${buttons} === 'Syncing...,Resume'`)
  await closePanel(browser)
  await openPanel(browser)
  await browser.until(`${buttons} === 'Syncing...,Resume'`)
  await press(browser, '#sync-pause')
  release()
  assert.equal((await ended).ok, true)
  await browser.until(`${buttons} === 'Sync now,Pause'`)

  server.intervene = faults.noConnection
  await press(browser, '#sync-signout')
  await press(browser, '#sync-signout-yes')
  await panelSays(browser, 'Sync is off on this PC.')
  assert.equal((await statusOf(browser)).state, 'signed-out')
})
