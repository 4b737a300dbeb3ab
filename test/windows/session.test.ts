import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import { removeFolder } from '../../main/util/removeFolder.ts'
import type { SavedTask } from '../../messages/tabState.ts'
import { type Browser, keepTrying, startBrowser } from '../support/browser.ts'
import { startOtherProgram } from '../support/otherProgram.ts'
import { openSite } from '../support/site.ts'
import { openTab, showsTabs } from '../support/tabs.ts'

/** What may be missing after a kill, in ms. */
const MAY_BE_LOST = 2000
const SHOW_PREVIOUS_TABS = 1
const FORGET_PREVIOUS_TABS = 3

const profile = mkdtempSync(join(tmpdir(), 'corvella-session-'))
const file = join(profile, 'sessionRestore.json')
const site = await openSite({
  one: '<a id="next" href="two">Next</a>',
  form: '<textarea id="note"></textarea><input id="secret" type="password">',
})
const settings = { startupTabOption: SHOW_PREVIOUS_TABS }

let browser: Browser | undefined
const start = async (isReady?: string): Promise<Browser> => {
  browser = await startBrowser({ userDataPath: profile, settings, isReady })
  return browser
}
after(async () => {
  await browser?.close()
  site.close()
  removeFolder(profile)
})

const backups = () => readdirSync(profile).filter(name => name.startsWith('sessionRestoreBackup-'))
const savedTabs = (): string[] =>
  (JSON.parse(readFileSync(file, 'utf8')).state.tasks as SavedTask[]).flatMap(task =>
    task.tabs.map(tab => tab.id),
  )
const openTabs = `[...document.querySelectorAll('.tab-item')].map(tab => tab.dataset.tab)`

test('a damaged session is kept aside, and a page says where', async () => {
  const damaged = '{"version":2,"state":{"tasks":[{"id":"1","tabs":[{"url":'
  writeFileSync(file, damaged)
  const { findPage, close } = await start(
    `document.querySelector('.tab-item .title')?.textContent === 'An error occurred'`,
  )
  const [backup = ''] = backups()
  assert.equal(readFileSync(join(profile, backup), 'utf8'), damaged)
  const page = await findPage(backup)
  await page.until(`document.body.innerText.includes(${JSON.stringify(join(profile, backup))})`)
  await close()
  rmSync(join(profile, backup))
})

test('the session of a newer version is kept aside, and the browser starts as new', async () => {
  const newer = '{"version":3,"workspaces":[]}'
  writeFileSync(file, newer)
  await showsTabs(await start(), '[New Tab]')
  assert.deepEqual(
    backups().map(name => readFileSync(join(profile, name), 'utf8')),
    [newer],
  )
})

test('a killed program brings back all but the last changes, in order and without private tabs', async () => {
  const killed = browser!
  await openTab(killed, `${site.address}/private`, 'ctrl+shift+p')
  await showsTabs(killed, '[private]')
  const [secret] = await killed.evaluate<string[]>(openTabs)
  killed.evaluate(`setInterval(() => document.getElementById('add-tab-button').click(), 150); 0`)
  await killed.until(`${openTabs}.length > 8`)
  // The kill is to meet the saving at any point of its round.
  await sleep(1000 * Math.random())
  const known = (await killed.evaluate<string[]>(openTabs)).filter(tab => tab !== secret)
  await sleep(MAY_BE_LOST)
  await killed.kill('program')

  const restarted = await start(`document.querySelectorAll('.tab-item').length > 1`)
  const restored = await restarted.evaluate<string[]>(openTabs)
  assert.deepEqual(restored.slice(0, known.length), known)
  assert.ok(!restored.includes(secret!))
})

test('after the end of the engine alone, "back" still works', async () => {
  await openTab(browser!, `${site.address}/one`)
  await (await browser!.findPage('/one')).click('#next')
  await browser!.until(`document.querySelector('.tab-item.active .title').textContent === 'two'`)
  await sleep(MAY_BE_LOST)
  await browser!.kill('engine')
  const shows = (title: string) =>
    `document.querySelector('.tab-item.active .title')?.textContent === '${title}'`
  const window = await browser!.findWindow(shows('two'))
  await (await browser!.findPage('/two')).until(`document.readyState === 'complete'`)
  await window.click('#back-button')
  await window.until(shows('one'))
})

test('a window that is closed while another program is used loses nothing', async () => {
  const window = await browser!.findWindow()
  const other = await startOtherProgram()
  await window.until('!document.hasFocus()')
  await window.evaluate(`document.getElementById('add-tab-button').click()`)
  const open = await window.evaluate<string[]>(openTabs)
  // While the program looks for a window of its own, the name has an unseen mark at its end. With the new tab it changes.
  const search = ['search', '--onlyvisible', '--name', '[|] Corvella']
  const ids = await keepTrying('the window by its name', () =>
    execFileSync('xdotool', search, { encoding: 'utf8' }),
  )
  for (const id of ids.trim().split('\n')) other.closeWindow(Number(id))
  await keepTrying('the end of the engine', async () => (await browser!.countWindows().catch(() => 0)) === 0)
  other.end()
  // A start that comes before the end of the program would be left to it, and not be ours.
  await browser!.close()
  assert.deepEqual(savedTabs(), open)
})

test('tabs that the next start forgets are still there when the engine or the interface starts anew', async () => {
  const forgetful = { startupTabOption: FORGET_PREVIOUS_TABS }
  browser = await startBrowser({ userDataPath: profile, settings: forgetful, args: ['--debug-browser'] })
  await openTab(browser, `${site.address}/one`)
  await sleep(MAY_BE_LOST)
  await browser.kill('engine')
  const isBack = `!globalThis.isOld && document.querySelector('.tab-item.active .title')?.textContent === 'one'`
  const window = await browser.findWindow(isBack)
  await window.evaluate(`globalThis.isOld = true; corvellaWindow.endpoint.send('reloadBrowser')`)
  await browser.findWindow(isBack)
})

test('a text that was written in a page is there after a restart, and a password is not', async () => {
  await browser!.close()
  await openTab(await start(), `${site.address}/form`)
  const form = await browser!.findPage('/form')
  await form.click('#note')
  browser!.type('A draft')
  await form.click('#secret')
  browser!.type('hunter22')
  await form.until(`secret.value === 'hunter22'`)
  await browser!.click('#close-button')
  await keepTrying('the end of the engine', async () => (await browser!.countWindows().catch(() => 0)) === 0)
  await browser!.close()

  await start(`document.querySelector('.tab-item.active .title')?.textContent === 'form'`)
  const again = await browser!.findPage('/form', `note.value === 'A draft'`)
  assert.equal(await again.evaluate('secret.value'), '')
})

test('what was unsaved as the program was told to end still is after the next start', async () => {
  const form = await browser!.findPage('/form')
  await form.evaluate('onbeforeunload = event => event.preventDefault()')
  await form.click('#note')
  browser!.type('!')
  await form.until(`note.value.includes('!')`)
  await browser!.close()

  await start(`document.querySelector('.tab-item.active .title')?.textContent === 'form'`)
  await browser!.findPage('/form', `note.value.includes('!')`)
  browser!.press('ctrl+w')
  await browser!.until(`document.querySelector('dialog[open]')`)
})
