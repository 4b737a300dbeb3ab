import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { isAlive, isGuestFolder } from '../../main/startup/profile.ts'
import type { Place } from '../../messages/places/places.ts'
import type { ProfilesAnswer } from '../../messages/profiles.ts'
import { type BrowserWindow, keepTrying, startBrowser } from '../support/browser.ts'
import { invoke } from '../support/ipc.ts'
import { openQuillpost, PASSWORD } from '../support/quillpost.ts'
import { visit } from '../support/tabs.ts'
import { becomes } from '../support/wait.ts'
import {
  baseWith,
  CARD,
  type Child,
  control,
  DIALOG,
  endChildren,
  FOCUSED,
  findChild,
  has,
  openCard,
  storedProfiles,
  textOf,
} from './support.ts'

const base = baseWith({ id: 'default', email: 'ada@quillpost.example' }, { id: 'broken' })
const browser = await startBrowser({ userDataPath: base, environment: { CORVELLA_TEST_CHILD_CDP: '1' } })
after(async () => {
  await endChildren()
  await browser.close()
})

const PROFILE_COLOR = `document.documentElement.style.getPropertyValue('--corv-profile')`
let work: Child
let id: string
let folder: string

async function comeForward(): Promise<void> {
  await invoke(browser, 'profiles:open', 'default')
  await browser.until('document.hasFocus()')
}

test('a profile is added by keyboard alone and opens as a browser of its own', async () => {
  await invoke(browser, 'settingChanged', { key: 'corvStyle', value: 'paper' })
  await openCard(browser)
  browser.press('shift+Tab', 'shift+Tab', 'shift+Tab', 'Return')
  await browser.until(`document.activeElement.value === 'Profile 3'`)
  browser.type('Work')
  browser.press('Tab', 'Right', 'Right', 'Tab', 'End', 'Tab', 'space', 'shift+Tab', 'shift+Tab', 'shift+Tab')
  browser.press('Return', 'Return')
  await browser.until(`!(${has(DIALOG)})`)

  const [, , added, ...more] = storedProfiles(base)
  assert.deepEqual([added?.name, added?.color, added?.avatar, more], ['Work', '#ff7a18', 'avatar-12.png', []])
  id = added!.id
  folder = join(base, 'Profiles', id)
  work = await findChild(folder)
  await work.until(`document.title.endsWith('Corvella (Work)')`)
  await work.until(`document.querySelector('#corv-profile-avatar img').naturalWidth > 0`)
  assert.equal(
    await work.evaluate('corvellaWindow.start.profile.color'),
    '#ff7a18',
    'known before the first paint',
  )
  assert.equal(await work.evaluate(PROFILE_COLOR), '#ff7a18')
  assert.ok(await work.evaluate(`document.body.matches('.corv-neon')`), "the other's style is unknown to it")
})

test('a change from another profile shows at once', async () => {
  await invoke(browser, 'profiles:update', { id, name: 'Job', color: '#0b57d0' })
  await work.until(`document.title.endsWith('Corvella (Job)') && ${PROFILE_COLOR} === '#0b57d0'`)
})

test('opening a running profile brings its window forward', async () => {
  await comeForward()
  await openCard(browser)
  await browser.click(control(`profile ${id}`))
  await work.until('document.hasFocus()')
  assert.deepEqual(await invoke(browser, 'profiles:open', id), { ok: true })
  assert.equal(readFileSync(join(folder, 'corvella-profile.pid'), 'utf8'), String(work.pid))
})

test('nothing is sent to Claude Code from a profile that it never reaches', async () => {
  const { error } = await invoke<{ error?: string }>(work, 'tools:inbox-add', { tabId: '1', kind: 'page' })
  assert.equal(error, 'Claude Code reads the inbox of the Main profile only.')
})

test('a login and a bookmark of one profile are unknown to the other', async t => {
  const site = await openQuillpost()
  t.after(site.close)
  const cookiesAt = (path: string) => site.requests.findLast(({ place }) => place.endsWith(path))?.cookies
  const placesOf = (window: BrowserWindow) =>
    invoke<Place[]>(window, 'placesRequest', { action: 'getAllPlaces' })

  await comeForward()
  const page = await visit(browser, `${site.address}/login`)
  await page.until(`document.activeElement.name === 'password'`)
  browser.type(`${PASSWORD}\n`)
  await page.until(`location.pathname === '/inbox' && document.readyState === 'complete'`)
  assert.match(cookiesAt('/inbox') ?? '', /session=1/)
  browser.press('ctrl+d')
  await keepTrying('the bookmark', async () => (await placesOf(browser)).some(place => place.isBookmarked))
  browser.press('Escape', 'ctrl+t')
  await browser.until(`document.querySelectorAll('.tab-item').length === 2 && document.hasFocus()`)

  await browser.launchAgain(`--profile=${id}`, `${site.address}/other`)
  await becomes(() => cookiesAt('/other'), '')
  await becomes(async () => (await placesOf(work)).map(({ url }) => url), [`${site.address}/other`])
})

test('a profile is deleted only when it no longer runs, whoever has its process id by then', async () => {
  await comeForward()
  await openCard(browser)
  await browser.click(control('manage'))
  await browser.click(control(`delete ${id}`))
  await browser.click(control('confirm-delete'))
  await becomes(
    () => browser.evaluate(textOf('.corv-sd-confirm .profile-error')),
    'That profile is open. Close its windows first, then delete it.',
  )

  await work.end('SIGKILL')
  writeFileSync(join(folder, 'corvella-profile.pid'), String(process.pid))
  await browser.click(control('confirm-delete'))
  await browser.until(`!(${has(control(`delete ${id}`))}) && ${FOCUSED} === 'done'`)
  assert.deepEqual(readdirSync(join(base, 'Profiles')), ['broken'])
  browser.press('Return')
  await browser.until(`!(${has(DIALOG)})`)
})

test('the card tells why a browser did not start', async () => {
  writeFileSync(join(base, 'Profiles/broken/engine'), 'a file where a folder must be')
  await openCard(browser)
  await browser.click(control('profile broken'))
  await browser.until(`${textOf(`${CARD} .profile-status`)}?.startsWith('Could not open the profile: ')`)
  browser.press('Escape')
})

/** Other tests have guests in the same folder: this one's is the process that the browser has started. */
function findGuestFolder(): string | undefined {
  const started = execFileSync('ps', ['-o', 'pid=', '--ppid', String(browser.processId)], {
    encoding: 'utf8',
  })
  return readdirSync(tmpdir())
    .map(name => join(tmpdir(), name))
    .filter(each => isGuestFolder(each) && existsSync(join(each, 'corvella-guest.pid')))
    .find(each => started.split(/\s+/).includes(readFileSync(join(each, 'corvella-guest.pid'), 'utf8')))
}

async function openGuest(): Promise<{ guest: Child; guestFolder: string }> {
  await invoke(browser, 'profiles:openGuest')
  const guestFolder = await keepTrying("the guest's folder", findGuestFolder)
  return { guest: await findChild(guestFolder, 'corvella-guest.pid'), guestFolder }
}

test("a killed guest's folder goes at the next start", async () => {
  const { guest, guestFolder } = await openGuest()
  await browser.launchAgain()
  assert.ok(existsSync(guestFolder), 'a living guest keeps its folder')
  await guest.end('SIGKILL')
  await browser.launchAgain()
  assert.equal(existsSync(guestFolder), false)
})

test('a guest sees no address, outlives its host, and leaves nothing behind', async () => {
  const { guest, guestFolder } = await openGuest()
  await browser.close()

  await guest.until(`document.title.endsWith('Corvella (Guest)')`)
  assert.equal(await guest.evaluate(`document.getElementById('corv-profile-button').innerText`), 'Guest')
  await guest.click('#corv-profile-button')
  await guest.until(has(control('profile default')))
  assert.doesNotMatch(JSON.stringify(await invoke<ProfilesAnswer>(guest, 'profiles:get')), /@/)
  assert.doesNotMatch(await guest.evaluate(textOf(CARD)), /Add profile|Manage|Sign in|Profile color/)

  await guest.click('#close-button')
  await keepTrying('the end of the guest', () => !isAlive(guest.pid))
  // What its engine still holds then is removed by a process of its own.
  await becomes(() => existsSync(guestFolder), false)
})
