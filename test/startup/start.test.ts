import assert from 'node:assert/strict'
import { mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { type Browser, startBrowser } from '../support/browser.ts'
import { openSite } from '../support/site.ts'
import { becomes, keepTrying } from '../support/wait.ts'

const profile = mkdtempSync(join(tmpdir(), 'corvella-start-'))
const site = await openSite({ one: '<p>one', two: '<p>two' })
const readJson = (name: string) => JSON.parse(readFileSync(join(profile, name), 'utf8'))
const bounds = 'JSON.stringify([screenX, screenY, outerWidth, outerHeight])'
const titles = `[...document.querySelectorAll('.tab-item .title')].map(title => title.textContent).join()`
const warnsOfKeyring = `document.activeElement?.closest('dialog')?.innerText.includes('No password keyring was found') &&
  document.hasFocus()`

let browser: Browser | undefined
after(async () => {
  await browser?.close()
  site.close()
})

test('a first start fills the screen with a window that has no frame of the system', async () => {
  browser = await startBrowser({ userDataPath: profile })
  assert.equal(
    await browser.evaluate(`matchMedia('(display-mode: unframed) and (display-state: maximized)').matches`),
    true,
  )
  assert.equal(await browser.countWindows(), 1)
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

test('without a keyring the user is warned, once', async () => {
  const set = (value: boolean) =>
    browser!.evaluate(
      `corvellaWindow.endpoint.invoke('settingChanged', { key: 'keyringWarningShown', value: ${value} })`,
    )
  await set(false)
  await browser!.close()
  browser = await startBrowser({ userDataPath: profile, isReady: warnsOfKeyring })
  browser.press('Return')
  await browser.until(`!document.querySelector('dialog')`)
  await becomes(() => readJson('settings.json').keyringWarningShown, true)
})

test("damaged settings are kept aside and stop nothing, nor do the engine's", async () => {
  await browser!.close()
  writeFileSync(join(profile, 'engine/Local State'), '{"browser":')
  writeFileSync(join(profile, 'settings.json'), '{"searchEngine":')
  // The warning about the keyring is among what was lost, and takes the keyboard.
  browser = await startBrowser({ userDataPath: profile, isReady: warnsOfKeyring })
  const copy = readdirSync(profile).find(name => name.startsWith('settings-damaged'))
  assert.equal(readFileSync(join(profile, copy!), 'utf8'), '{"searchEngine":')
  browser.press('Return')
  await browser.until(`!document.querySelector('dialog')`)
})

test('what one window sets shows in the others, the colours too', async () => {
  await browser!.evaluate(`corvellaWindow.endpoint.send('newWindow', {})`)
  const other = await browser!.findWindow(`corvellaWindow.start.args['window-id'] === '2'`)
  await other.evaluate(`corvellaWindow.endpoint.send('settingChanged', { key: 'darkMode', value: 1 })`)
  for (const window of [browser!, other]) {
    await window.until(`document.body.classList.contains('dark-mode')`)
  }
  await other.evaluate(`corvellaWindow.endpoint.send('close')`)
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

test('a guest leaves nothing behind', async () => {
  await browser!.close()
  const guests = () => readdirSync(tmpdir()).filter(name => name.startsWith('corvella-guest-'))
  const before = guests()
  browser = await startBrowser({ args: ['--guest'], isReady: `document.querySelector('.tab-item')` })
  assert.equal(guests().length, before.length + 1)
  await browser.close()
  browser = undefined
  assert.deepEqual(guests(), before)
})
