import assert from 'node:assert/strict'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import type { LockhavenState } from '../../messages/passwords.ts'
import { type Browser, startBrowser } from '../support/browser.ts'
import { invoke } from '../support/ipc.ts'
import { choose, menuItems } from '../support/menu.ts'
import { visit } from '../support/tabs.ts'
import { becomes } from '../support/wait.ts'
import { ACCOUNT, type LockhavenServer, openLockhavenServer } from './lockhavenServer.ts'
import {
  answer,
  assertUnreadable,
  dialogSays,
  HAS_TAB,
  holds,
  type LoginSite,
  newFolder,
  noDialog,
  openLoginSite,
  pressKey,
} from './support.ts'

const PIN = '27182818'
const SECRET = 'from-the-vault'
/** It begins with a ligature, which keys can't type: both spellings must give the same key. */
const MASTER = ACCOUNT.password.normalize('NFKC')

const userDataPath = newFolder()
const pinFile = join(userDataPath, 'lockhavenPin')
let server: LockhavenServer
let site: LoginSite
let browser: Browser

async function restart(address = server.address): Promise<void> {
  await browser.close()
  browser = await startBrowser({ userDataPath, environment: { LOCKHAVEN_URL: address }, isReady: HAS_TAB })
}

before(async () => {
  ;[server, site] = await Promise.all([openLockhavenServer(), openLoginSite()])
  await server.add({ type: 'login', url: 'damaged.localhost', username: 'x', password: 'y' })
  server.items[0]!.id = 'another'
  await server.add({ type: 'note', url: 'shop.localhost', password: 'no login' })
  await server.add({ type: 'login', url: 'HTTP://www.Shop.localhost/in', username: 'ada', password: SECRET })
  browser = await startBrowser({
    userDataPath,
    settings: { passwordManager: { name: 'Lockhaven' } },
    environment: { LOCKHAVEN_URL: `${server.address}/some/path` },
  })
})

after(async () => {
  await browser.close()
  server.close()
  site.close()
})

const buttonSays = (title: string) =>
  becomes(() => browser.evaluate(`document.getElementById('lockhaven-button').title`), title)

async function openMenu(): Promise<string[]> {
  await browser.click('#lockhaven-button')
  return menuItems(browser)
}

test('weak key settings, a redirect to a stranger and a wrong password each end their session', async () => {
  const { kdf } = server.rules
  const stranger = await openLockhavenServer()
  assert.deepEqual(await openMenu(), ['Unlock Lockhaven…', 'Open Lockhaven site'])
  await choose(browser, 'Unlock Lockhaven…')

  server.rules.kdf = { ...kdf, iterations: 2 }
  await answer(browser, 'Sign in to Lockhaven', ACCOUNT.email, MASTER)
  await dialogSays(browser, 'Unsupported key-derivation settings. Try again:')
  assert.deepEqual(server.log, ['GET / 200', 'POST /api/prelogin 200', 'POST /api/logout 200'])

  server.rules = { needsCode: true, kdf, redirectsTo: `${stranger.address}/api/login` }
  await answer(browser, 'Try again:', ACCOUNT.email, MASTER)
  await dialogSays(browser, 'The server could not be reached. Try again:')
  assert.deepEqual(stranger.log, [])
  stranger.close()

  server.rules.redirectsTo = undefined
  await answer(browser, 'Try again:', ACCOUNT.email, 'wrong')
  await dialogSays(browser, 'These credentials do not match. Try again:')
  browser.press('Escape')
  await noDialog(browser)
  assert.equal(server.sessions.size, 0)
})

test('a sign-in with a code fills, and the server sees no key and a logout', async () => {
  server.log.length = 0
  const page = await visit(browser, site.at('shop', 'login'))
  await pressKey(page)
  await answer(browser, 'Sign in to Lockhaven', ACCOUNT.email, MASTER)
  await answer(browser, 'Enter the 6-digit code from', '000000')
  await answer(browser, 'That code is not valid. Enter the 6-digit code again:', ACCOUNT.code)
  await holds(page, 'ada', SECRET)
  await answer(browser, 'Set a PIN', PIN, '1')
  await answer(browser, 'The two PINs did not match.', PIN, PIN)
  await buttonSays('Lockhaven: unlocked')

  await holds(await visit(browser, site.at('www.shop.localhost', 'login')), 'ada', SECRET)
  assert.deepEqual(server.log, [
    'GET / 200',
    'POST /api/prelogin 200',
    'POST /api/login 200',
    'POST /api/login/2fa 422',
    'POST /api/login/2fa 200',
    'GET /api/vault 200',
    'POST /api/logout 200',
  ])
  for (const secret of [MASTER, ...server.keys]) assert.ok(!server.heard.join().includes(secret))
})

test('a PIN unlock picks up what was added on the site', async () => {
  server.rules.needsCode = false
  await server.add({ type: 'login', url: 'blog.localhost', password: 'added-later' })
  assert.equal((await openMenu())[0], 'Unlocked — 1 saved logins')
  await choose(browser, 'Lock (PIN unlocks)')
  await buttonSays('Lockhaven: locked (PIN unlocks)')
  await openMenu()
  await choose(browser, 'Unlock with PIN…')
  await answer(browser, 'Enter your Lockhaven PIN', PIN)
  await becomes(async () => (await invoke<LockhavenState>(browser, 'lockhaven:status')).count, 2)
})

test('the PIN reopens the vault after a restart, offline', async () => {
  server.close()
  await restart()
  await buttonSays('Lockhaven: locked (PIN unlocks)')
  const page = await visit(browser, site.at('blog', 'login'))
  await pressKey(page)
  await answer(browser, 'Enter your Lockhaven PIN', PIN)
  await holds(page, '', 'added-later')
})

test('five wrong PINs, counted over restarts, delete the file', async () => {
  async function guess(...prompts: string[]): Promise<void> {
    await restart()
    await openMenu()
    await choose(browser, 'Unlock with PIN…')
    for (const words of prompts) await answer(browser, words, '0000')
  }
  await guess('Enter your Lockhaven PIN', '4 tries left', '3 tries left')
  await dialogSays(browser, '2 tries left')
  assertUnreadable(userDataPath, [MASTER, PIN, SECRET, ...server.keys])
  assert.ok(existsSync(pinFile))
  await guess('Enter your Lockhaven PIN', '1 tries left')
  await dialogSays(browser, 'Sign in to Lockhaven')
  assert.equal(await browser.evaluate('document.activeElement.value'), ACCOUNT.email)
  assert.ok(!existsSync(pinFile))
})

test('without a usable address the button says so, and no password is asked for', async () => {
  await restart('http://vault.example')
  await browser.click('#lockhaven-button')
  await dialogSays(browser, 'No Lockhaven address is set (LOCKHAVEN_URL).')
})
