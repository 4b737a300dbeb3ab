import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { type Browser, startBrowser } from '../support/browser.ts'
import { invoke } from '../support/ipc.ts'
import { openSite } from '../support/site.ts'
import { becomes, keepTrying } from '../support/wait.ts'

const profile = mkdtempSync(join(tmpdir(), 'corvella-start-'))
const site = await openSite({ one: '<p>one', two: '<p>two' })
const readJson = (name: string) => JSON.parse(readFileSync(join(profile, name), 'utf8'))
const bounds = 'JSON.stringify([screenX, screenY, outerWidth, outerHeight])'
const titles = `[...document.querySelectorAll('.tab-item .title')].map(title => title.textContent).join()`
const warnsOfKeyring = `document.activeElement?.closest('dialog')?.innerText.includes('No password keyring was found') &&
  document.hasFocus()`

/** A profile has them once a feature was used. */
const FILES_OF_LATER_USE = [
  ...['agentKey', 'agentKeyOther', 'bookmarksBackup.html', 'customFilters.txt', 'downloadHistory.json'],
  ...['extensions.json', 'installedApps.json', 'lockhavenPin', 'newTabBackground', 'passwordPin.json'],
  ...[
    'passwordStore',
    'secrets.key',
    'sitePermissions.json',
    'siteZoom.json',
    'skills.json',
    'watchers.json',
    'writtenTexts.json',
  ],
]
/** It is made anew from the lists. */
const PACKED_LISTS = 'filterLists.packed'
const READING = [
  ...['agent:getConfig', 'apps:list', 'credentialStoreGetCredentials', 'dl:list', 'extensions:list'],
  ...['passwordPin:status', 'profiles:get', 'site:permissions', 'skills:list', 'watchers:list'],
]

let browser: Browser | undefined
after(async () => {
  await browser?.close()
  site.close()
})

test('Escape as the first window appears does not leave it empty', async () => {
  // The engine stops the page by itself, as long as that does not hear the key.
  browser = await startBrowser({ userDataPath: profile, isReady: '!stop()' })
  await browser.until(`document.activeElement?.id === 'tab-editor-input'`)
})

test('a first start fills the screen with a window that has no frame of the system', async () => {
  assert.equal(
    await browser!.evaluate(`matchMedia('(display-mode: unframed) and (display-state: maximized)').matches`),
    true,
  )
  assert.equal(await browser!.countWindows(), 1)
})

test('a second start brings its addresses to the open window and ends', async () => {
  assert.equal(await browser!.launchAgain(`${site.address}/one`, '--no-such-switch=http://x.test'), 0)
  await browser!.until(`${titles} === 'one'`)
  assert.equal(await browser!.countWindows(), 1)
})

test('the engine can die: its windows come back with their tabs', async () => {
  await keepTrying('the tab is saved', () =>
    JSON.stringify(readJson('sessionRestore.json')).includes('"title":"one"'),
  )
  await browser!.kill('engine')
  const window = await browser!.findWindow(`document.readyState === 'complete'`)
  await window.until(`${titles} === 'one'`)
})

test('a window returns to its place, and a setting made just before quitting is kept', async () => {
  const window = await browser!.findWindow()
  await window.evaluate(`corvellaWindow.endpoint.invoke('unmaximize')`)
  await window.until(`matchMedia('(display-state: normal)').matches`)
  // The program gives it its first place now, in which it has never been.
  await window.until('screenX === 0 && outerWidth === 1280')
  await window.evaluate('resizeTo(820, 610); moveTo(130, 90)')
  await window.until('screenX === 130 && outerWidth === 820')
  const place = await window.evaluate(bounds)
  await window.evaluate(`corvellaWindow.endpoint.send('settingChanged', { key: 'searchEngine', value: { name: 'Bing' } })
    corvellaWindow.endpoint.send('close')`)
  await browser!.close()
  assert.deepEqual(readJson('settings.json').searchEngine, { name: 'Bing' })

  browser = await startBrowser({ userDataPath: profile })
  await browser.until(`${bounds} === '${place}'`)
})

test('the user hears that settings are not saved, and the next change brings them along', async () => {
  const set = (key: string) => invoke(browser!, 'settingChanged', { key, value: true })
  const file = join(profile, 'settings.json')
  rmSync(file)
  mkdirSync(file)
  await set('bookmarksBar')
  await browser!.until(`document.querySelector('.toast')?.textContent.includes("can't be saved")`)
  rmdirSync(file)
  await set('PDFInvertColors')
  const saved = await keepTrying('the settings are saved', () => readJson('settings.json'))
  assert.deepEqual([saved.bookmarksBar, saved.searchEngine], [true, { name: 'Bing' }])
})

test('without a keyring the user is warned, once, and may quit at once', async () => {
  const set = (value: boolean) =>
    browser!.evaluate(
      `corvellaWindow.endpoint.invoke('settingChanged', { key: 'keyringWarningShown', value: ${value} })`,
    )
  await set(false)
  await browser!.close()
  browser = await startBrowser({ userDataPath: profile, isReady: warnsOfKeyring })
  const { press, countWindows } = browser
  press('ctrl+q')
  await becomes(() => countWindows().catch(() => 0), 0)
  await becomes(() => readJson('settings.json').keyringWarningShown, true)
})

test('every file may be damaged: the browser starts, and what was in the file is still there', async () => {
  await browser!.close()
  writeFileSync(join(profile, 'engine/Local State'), '{"browser":')
  const filesOf = () => readdirSync(profile, { withFileTypes: true }).filter(entry => entry.isFile())
  const names = new Set([...filesOf().map(({ name }) => name), ...FILES_OF_LATER_USE])
  const damaged = (name: string) => `{"${name}":`
  for (const name of names) writeFileSync(join(profile, name), damaged(name))

  browser = await startBrowser({
    userDataPath: profile,
    isReady: `document.querySelector('dialog[open]') && document.hasFocus()`,
  })
  // What reads a file only when it is used refuses or starts anew.
  for (const message of READING) await invoke(browser, message).catch(() => {})
  const found = filesOf().map(({ name }) => readFileSync(join(profile, name), 'latin1'))
  const isLost = (name: string) => !found.some(text => text.startsWith(damaged(name)))
  assert.deepEqual(
    [...names].filter(name => name !== PACKED_LISTS && isLost(name)),
    [],
  )

  // The warning about the keyring is among what was lost.
  const warnings = [
    'Some of your data was damaged',
    'Your history was damaged',
    'No password keyring was found',
  ]
  const openDialogs = () =>
    browser!.evaluate<string[]>(
      `[...document.querySelectorAll('dialog[open]')].map(dialog => dialog.textContent)`,
    )
  let told = ''
  await keepTrying('all is told and closed', async () => {
    const open = await openDialogs()
    assert.ok(open.length < 2, 'one warning covers another')
    told += open
    if (open.length > 0) {
      browser!.press('Escape')
      // On a busy computer a second Escape would close the next one unread.
      await keepTrying('the dialog has closed', async () => String(await openDialogs()) !== String(open))
    }
    const copies = filesOf().filter(({ name }) => /-damaged-\d+\.json$/.test(name))
    return (
      open.length === 0 && [...warnings, ...copies.map(({ name }) => name)].every(text => told.includes(text))
    )
  })
  // The tab that tells of the lost ones has the keyboard.
  await browser.until(`${titles} === 'An error occurred'`)
  browser.press('ctrl+t')
  await browser.until(`document.activeElement?.id === 'tab-editor-input' && document.hasFocus()`)
})

test('what one window sets shows in the others, the colours too', async () => {
  await browser!.evaluate(`corvellaWindow.endpoint.send('newWindow', {})`)
  const other = await browser!.findWindow(`corvellaWindow.start.args['window-id'] === '2'`)
  await other.evaluate(`corvellaWindow.endpoint.send('settingChanged', { key: 'darkMode', value: 1 })`)
  for (const window of [browser!, other]) {
    await window.until(`document.body.classList.contains('dark-mode')`)
  }
  // An open dialog holds up nobody who wants to close the window.
  await other.evaluate(`void corvellaWindow.endpoint.invoke('prompt', { text: 'Who?' })`)
  await other.until(`document.querySelector('dialog[open]')`)
  await other.click('#close-button')
  await browser!.until('document.hasFocus()')
})

test('a prompt answers with its fields by name, and with nothing after Escape', async () => {
  const ask = `corvellaWindow.endpoint.invoke('prompt', { text: 'Who?', values: [{ id: 'a' }, { id: 'b', type: 'password' }] })
    .then(answer => { globalThis.answer = JSON.stringify(answer) }); 0`
  browser!.press('Escape')
  await browser!.evaluate(`window.focus(); ${ask}`)
  await browser!.until(`document.activeElement?.id === 'a'`)
  await browser!.click('#a')
  browser!.type('one')
  browser!.press('Return')
  browser!.type('two')
  browser!.press('Return')
  await browser!.until(`globalThis.answer === '{"a":"one","b":"two"}'`)
  await browser!.evaluate(ask)
  await browser!.until(`document.activeElement?.id === 'a'`)
  browser!.press('Escape')
  await browser!.until(`globalThis.answer === '""'`)
})

test('a start that fails without a terminal is told in a dialog of the desktop', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'corvella-desktop-'))
  writeFileSync(join(folder, 'zenity'), `#!/bin/sh\necho "$@" > ${folder}/told`, { mode: 0o755 })
  const env = {
    ...process.env,
    PATH: `${folder}:${process.env.PATH}`,
    CORVELLA_USER_DATA: join(folder, 'zenity', 'profile'),
  }
  assert.equal(spawnSync(process.execPath, ['dist/main.js'], { env, timeout: 20_000 }).status, 1)
  await keepTrying('the dialog', () =>
    readFileSync(join(folder, 'told'), 'utf8').includes("Corvella can't write in its folder"),
  )
})

test('a guest leaves nothing behind', async () => {
  await browser!.close()
  // Guests of other tests come and go in the shared folder.
  const TMPDIR = mkdtempSync(join(tmpdir(), 'corvella-guests-'))
  const guests = () => readdirSync(TMPDIR).filter(name => name.startsWith('corvella-guest-'))
  const before = guests()
  browser = await startBrowser({
    args: ['--guest'],
    isReady: `document.querySelector('.tab-item')`,
    environment: { TMPDIR },
  })
  assert.equal(guests().length, before.length + 1)
  await browser.close()
  browser = undefined
  await becomes(guests, before)
})
