import assert from 'node:assert/strict'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { findWindowAt, keepTrying, startBrowser } from '../support/browser.ts'
import { invoke } from '../support/ipc.ts'
import { openQuillpost, PASSWORD } from '../support/quillpost.ts'
import { becomes } from '../support/wait.ts'
import {
  baseWith,
  CARD,
  control,
  endChildren,
  findChild,
  has,
  openCard,
  storedProfiles,
  textOf,
} from './support.ts'

const service = await openQuillpost()
const base = baseWith()
const browser = await startBrowser({
  userDataPath: base,
  environment: { CORVELLA_QUILLPOST_URL: `${service.address}//`, CORVELLA_TEST_CHILD_CDP: '1' },
})
after(async () => {
  await endChildren()
  await browser.close()
  service.close()
})

const IS_SIGN_IN_WINDOW = `document.title.includes('Sign in with Quillpost')`
const ADDRESS = 'ada.lovelace@quillpost.example'

const says = (text: string) => becomes(() => browser.evaluate(textOf(`${CARD} .profile-status`)), text)
const windowsAre = (count: number) => becomes(browser.countWindows, count)
const cookiesAt = (path: string) => service.requests.findLast(({ place }) => place.endsWith(path))?.cookies

async function pressButton(): Promise<void> {
  await windowsAre(1)
  await browser.until(has(`${CARD} ${control('sign-in')}:enabled`))
  await browser.click(control('sign-in'))
}

test('the window shows the service alone, and is no browser window', async () => {
  await openCard(browser)
  await pressButton()
  const window = await browser.findWindow(IS_SIGN_IN_WINDOW)
  const page = await browser.findPage('/login')
  await page.until(`document.readyState === 'complete'`)
  await says('Finish signing in in the Quillpost window.')
  await becomes(() => window.evaluate('[outerWidth, outerHeight]'), [480, 720])
  const middle = '[screenX + outerWidth / 2, screenY + outerHeight / 2]'
  await becomes(() => window.evaluate(middle), await browser.evaluate(middle))
  await window.until(
    `document.querySelector('controlledframe').getBoundingClientRect().bottom === innerHeight`,
  )
  await assert.rejects(invoke(window, 'quit'), /not accepted/)

  for (const id of ['link', 'blank', 'popup', 'redirect']) {
    await page.command('Runtime.evaluate', { expression: `${id}.click()`, userGesture: true })
  }
  await keepTrying('the redirect', () => cookiesAt('/away') !== undefined)
  await browser.evaluate(`void corvellaWindow.endpoint.invoke('profiles:signIn')`)
  await window.click('#close-button')
  await says('Sign-in cancelled')
  await windowsAre(1)
  assert.deepEqual(
    service.requests.filter(({ place }) => place.startsWith('foreign')),
    [],
  )
  assert.equal(await browser.evaluate(`document.querySelectorAll('.tab-item').length`), 1)
})

test('the address is taken from the first page after the login that shows a usable one', async () => {
  const { account } = service
  service.account = `${'a'.repeat(64)}@${'b'.repeat(182)}.example`
  await pressButton()
  const page = await browser.findPage('/login')
  await page.until(`document.hasFocus() && document.activeElement.name === 'password'`)
  browser.type(`${PASSWORD}\n`)
  await page.until(`location.pathname === '/inbox' && document.readyState === 'complete'`)

  service.account = account
  await page.evaluate('location.reload()')
  await says(`Signed in as ${ADDRESS}.`)
  await becomes(() => browser.evaluate(textOf('.profile-header .profile-lines')), `ada.lovelace${ADDRESS}`)
  assert.equal(storedProfiles(base)[0]?.email, ADDRESS)
})

test("tabs never get the service's cookies", async () => {
  await windowsAre(1)
  await browser.launchAgain(`${service.address}/tab`)
  await browser.findPage('/tab')
  await becomes(() => cookiesAt('/tab'), '')
})

test("signing out removes the cookies of the service's own host only", async () => {
  const tab = await browser.findPage('/tab')
  await tab.click('html')
  await tab.until('document.hasFocus()')
  await browser.until(`!(${has(CARD)})`)
  await browser.click('#corv-profile-button')
  await pressButton()
  await says('Signed out of Quillpost.')
  assert.equal(storedProfiles(base)[0]?.email, null)

  await pressButton()
  const page = await browser.findPage('/login')
  await page.until('document.hasFocus()')
  // The page has its new address before the server has heard of it.
  await becomes(() => cookiesAt('/login'), 'shared=1')
  browser.press('ctrl+w')
  await says('Sign-in cancelled')
})

test('a new profile signs in by itself when asked to', async () => {
  await invoke(browser, 'profiles:create', { signIn: true })
  const child = await findChild(join(base, 'Profiles', storedProfiles(base)[1]!.id))
  await findWindowAt(child.port, IS_SIGN_IN_WINDOW)
  await becomes(() => cookiesAt('/login'), '')
  await child.end()
})

test('a dead server gives its sentence', async () => {
  service.close()
  // Each of these windows closes just as its first load ends, which the engine must outlive.
  for (let round = 0; round < 3; round++) {
    assert.deepEqual(await invoke(browser, 'profiles:signIn'), {
      ok: false,
      error: 'Could not reach Quillpost (ERR_CONNECTION_REFUSED)',
    })
    await windowsAre(1)
  }
})
