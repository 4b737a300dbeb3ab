import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { type Browser, startBrowser, xdotool } from '../support/browser.ts'
import { visit } from '../support/tabs.ts'
import { becomes } from '../support/wait.ts'
import {
  askHost,
  clickInFrame,
  type Installed,
  installed,
  pinnedButton,
  profileWith,
  summaryOf,
  workerOf,
  writeExtension,
} from './support.ts'
import { openWeb, type Web } from './web.ts'

const old = writeExtension(
  'Old & <i>proud</i>',
  { manifest_version: 2, background: { scripts: ['background.js'] }, permissions: ['webRequest'] },
  { 'background.js': `console.error('<img src=x>')` },
)
const invalid = writeExtension('Invalid', { version: 'one' })
const userDataPath = profileWith([old])
/** Names the folder that the user would choose. */
const choice = join(userDataPath, 'choice')
const parent = mkdtempSync(join(tmpdir(), 'corvella-own-'))

let web: Web
let browser: Browser
let made: Installed

const choose = (folder: string) => writeFileSync(choice, folder)
const message = () => browser.evaluate<string>(`document.querySelector('.ext-message').textContent`)
const focusedKey = () => browser.evaluate(`document.activeElement.dataset.key ?? document.activeElement.id`)
const card = ({ id }: Installed) => `#ext-manager [data-id="${id}"]`

async function press(action: string, { id }: Installed): Promise<void> {
  await browser.click(`#ext-manager [data-key="${action}:${id}"]`)
}

async function openManager(): Promise<void> {
  browser.press('ctrl+shift+x')
  await browser.until(`document.activeElement.id === 'ext-install-field' && document.hasFocus()`)
}

before(async () => {
  web = await openWeb({ greeted: '' })
  choose(parent)
  browser = await startBrowser({ userDataPath, environment: { CORVELLA_TEST_PICK_FOLDER: choice } })
})

after(async () => {
  await browser.close()
  web.close()
})

test('a new extension runs at once: it counts, greets and resets', async () => {
  await visit(browser, web.at('greeted'))
  await openManager()
  await browser.click('.ext-setting:has([data-key=developer])')
  await browser.click('.ext-developer .button:nth-child(2)')
  await browser.until(`document.activeElement.matches('.ext-new-form input')`)
  browser.type('Mine & "yours"')
  browser.press('Return')
  const path = join(parent, 'mine-yours')
  await becomes(
    message,
    `Created Mine & "yours" in ${path}. Edit the files, then press Reload (or turn on Auto-reload).`,
  )
  made = installed(path)
  assert.match(readFileSync(join(path, 'popup.html'), 'utf8'), /<h1>Mine {2}yours<\/h1>/)
  await press('pin', made)
  browser.press('Escape')

  await browser.until(`document.querySelector('#ext-manager') === null`)
  await browser.click(pinnedButton(made))
  await browser.until(`document.querySelector('.ext-popup.is-sized') !== null`)
  const popup = await browser.findInExtension('popup.html')
  for (const clicks of ['1', '2', '3']) {
    await clickInFrame(browser, popup, '#count')
    await popup.until(`document.querySelector('#clicks').textContent === '${clicks}'`)
  }
  const badge = () =>
    browser.evaluate(`document.querySelector('${pinnedButton(made)} .ext-badge')?.textContent`)
  await becomes(badge, '3')
  await clickInFrame(browser, popup, '#options')
  const options = await browser.findInExtension('options.html')
  await options.until(`document.querySelector('#clicks').textContent === '3'`)
  await options.evaluate(`document.querySelector('#reset').click()`)
  await becomes(badge, undefined)
  await options.evaluate('window.close()').catch(() => {})

  const manifest = readFileSync(join(path, 'manifest.json'), 'utf8')
  await workerOf(browser, made, '(globalThis.isOld = true)')
  writeFileSync(join(path, 'manifest.json'), manifest.replace('https://example.com/*', 'http://127.0.0.1/*'))
  await workerOf(browser, made, '!globalThis.isOld')
  const page = await visit(browser, web.at('greeted'))
  await page.until(`document.body.parentElement.textContent.includes('Hello from your extension')`)
})

test('a fault that is saved is shown with its place, and the next good save heals it', async () => {
  const worker = join(made.path, 'background.js')
  const manifest = join(made.path, 'manifest.json')
  const [goodWorker, goodManifest] = [worker, manifest].map(file => readFileSync(file, 'utf8')) as [
    string,
    string,
  ]
  writeFileSync(worker, 'const a = 1\nconst b = ;')
  await openManager()
  await press('errors', made)
  await browser.until(
    `/Unexpected token[^]*background.js:2/.test(document.querySelector('${card(made)} .ext-errors')?.textContent)`,
  )
  browser.press('Escape')
  writeFileSync(worker, goodWorker)
  writeFileSync(manifest, '{')
  await browser.until(
    `/failed to reload: .* Open Extensions for details\\.$/.test(document.querySelector('.toast')?.textContent)`,
  )
  writeFileSync(manifest, goodManifest)
  await workerOf(browser, made)
})

test('a folder is loaded after a question, or refused with its reason, and never written to', async () => {
  const load = async (folder: string, button?: string) => {
    choose(folder)
    const loading = askHost<{ ok: boolean; error?: string }>(browser, 'loadUnpacked')
    if (button) {
      await browser.until(`document.querySelector('#ext-confirm')?.contains(document.activeElement)`)
      await browser.click(`#ext-confirm .button${button}`)
    }
    return loading
  }
  const managed = join(userDataPath, 'Extensions', 'mine')
  mkdirSync(managed, { recursive: true })
  const twin = writeExtension('Twin', { key: Buffer.from(old.path).toString('base64') })
  const [yes, no] = ['.primary', ':not(.primary)']
  assert.match((await load(parent)).error!, /^That folder has no valid manifest\.json \(/)
  assert.match((await load(managed)).error!, /^That folder is managed by Corvella/)
  assert.match(
    (await load(twin.path, yes)).error!,
    /^An extension with the same id is already installed \(Old/,
  )
  assert.equal((await load(invalid.path, no)).error, 'Loading canceled.')
  assert.equal(await summaryOf(browser, invalid), undefined)
  assert.match((await load(invalid.path, yes)).error!, /^Could not load: .*version/)
  assert.deepEqual(
    [(await summaryOf(browser, invalid)).loaded, readdirSync(invalid.path)],
    [false, ['manifest.json']],
  )
  assert.equal((await load(old.path)).ok, true)
})

test('the manager is worked by keyboard, and shows strange names as text', async () => {
  await openManager()
  const title = `document.querySelector('${card(old)} .ext-title span').textContent`
  assert.equal(await browser.evaluate(title), 'Old & <i>proud</i>')
  await browser.evaluate(`document.querySelector('[data-key="toggle:${old.id}"]').focus()`)
  browser.press('space')
  await becomes(message, 'Old & <i>proud</i> is off.')
  await becomes(focusedKey, `toggle:${old.id}`)
  browser.press('space')
  await becomes(message, 'Old & <i>proud</i> is on.')
  await browser.evaluate(`document.querySelector('[data-key="remove:${invalid.id}"]').focus()`)
  browser.press('Return')
  await becomes(focusedKey, `removeNo:${invalid.id}`)
  browser.press('Escape')
  await becomes(focusedKey, `remove:${invalid.id}`)
  browser.press('Return')
  await becomes(focusedKey, `removeNo:${invalid.id}`)
  browser.press('Tab', 'Return')
  await becomes(message, 'Removed Invalid.')
  await becomes(focusedKey, 'ext-install-field')
  assert.equal(await summaryOf(browser, invalid), undefined)
  assert.deepEqual(readdirSync(invalid.path), ['manifest.json'])
  browser.press('Escape')
  await browser.until(`document.querySelector('#ext-manager') === null`)
})

test('a click counts though the cards are drawn anew while the mouse button is down', async () => {
  await openManager()
  const autoReload = `#ext-manager [data-key="autoReload:${made.id}"]`
  const isOn = () => browser.evaluate(`document.querySelector('${autoReload}:enabled')?.ariaChecked`)
  await browser.click(autoReload)
  await becomes(isOn, 'false')
  xdotool('mousedown', 1)
  const worker = await workerOf(browser, made)
  await worker.evaluate(`chrome.action.setBadgeText({ text: 'now' })`)
  await browser.until(`document.querySelector('${pinnedButton(made)} .ext-badge')?.textContent === 'now'`)
  xdotool('mouseup', 1)
  await becomes(isOn, 'true')
  browser.press('Escape')
})

test('the developer tools open once for a worker, a background page and a popup', async () => {
  const inspected = [
    [made, 'background', 1],
    [old, 'background', 1],
    [made, 'popup', 2],
  ] as const
  for (const [{ id }, target, windows] of inspected) {
    const before = await browser.countWindows()
    for (const _ of [1, 2]) assert.deepEqual(await askHost(browser, 'inspect', { id, target }), { ok: true })
    await becomes(browser.countWindows, before + windows)
  }
})
