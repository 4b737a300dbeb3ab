import assert from 'node:assert/strict'
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { startBrowser } from '../support/browser.ts'
import { invoke } from '../support/ipc.ts'
import { openSite } from '../support/site.ts'
import { becomes } from '../support/wait.ts'
import { baseWith, CARD, control, DIALOG, FOCUSED, has, openCard, storedProfiles, textOf } from './support.ts'

const MARKUP = '<img src=x><b>Old</b>'
const DAMAGED = '{"profiles": [{"id": "old"'

const base = baseWith()
const file = join(base, 'profiles.json')
writeFileSync(file, DAMAGED)
const site = await openSite({ page: '<input style="margin: 100px">' })
const browser = await startBrowser({ userDataPath: base })
after(async () => {
  await browser.close()
  site.close()
})

const focusIs = (key: string) => becomes(() => browser.evaluate(FOCUSED), key)
const closeHasFocus = () => browser.until(`document.activeElement.matches('.house-close')`)
const rename = (name: string) => invoke(browser, 'profiles:update', { id: 'old', name })
const isClosed = (selector: string) => browser.until(`!(${has(selector)})`)

test('with a damaged list the browser works, and a change answers with a sentence', async () => {
  await openCard(browser)
  await browser.click(control('color #ff2bd6'))
  await becomes(
    () => browser.evaluate(textOf('.profile-status')),
    'Could not save the profile: profiles.json is unreadable',
  )
  await browser.until(has(`${control('color #00e5ff')}[aria-checked="true"]`))
  assert.equal(readFileSync(file, 'utf8'), DAMAGED)
  assert.equal(readdirSync(base).filter(name => name.startsWith('profiles.json.bad-')).length, 1)
})

test('the mended list shows at once, with names as text and the focus where it was', async () => {
  writeFileSync(file, JSON.stringify({ profiles: [{ id: 'old', name: MARKUP, avatar: 'gone.png' }] }))
  await becomes(() => browser.evaluate(textOf('.profile-row .profile-name')), MARKUP)
  await becomes(() => browser.evaluate(textOf('.profile-row .corv-avatar')), '<')
  await focusIs('color #ff2bd6')
})

test('arrows pick and save colours, Tab stays in the card, and Escape closes it', async () => {
  browser.press('End', 'Right', 'Right', 'Right', 'Left')
  await focusIs('color #00ff9c')
  await becomes(() => storedProfiles(base).find(({ id }) => id === 'default')?.color, '#00ff9c')
  browser.press('shift+Tab', 'shift+Tab', 'shift+Tab')
  await focusIs('manage')
  browser.press('Tab')
  await focusIs('sign-in')
  browser.press('Return')
  await becomes(
    () => browser.evaluate(textOf('.profile-status')),
    'No Quillpost address is set (CORVELLA_QUILLPOST_URL).',
  )
  await focusIs('sign-in')
  browser.press('Escape')
  await isClosed(CARD)
})

test('a change from elsewhere waits for an open question, and leaves a form alone', async () => {
  await openCard(browser)
  browser.press('shift+Tab', 'Return')
  await closeHasFocus()
  browser.press('Tab', 'Tab', 'Tab', 'Tab', 'Tab', 'Return')
  await focusIs('cancel-delete')
  const hasLoaded = async (name: string) => {
    await rename(name)
    // The main profile's tooltip shows that the window has read the list again.
    await invoke(browser, 'profiles:update', { id: 'default', name: `After ${name}` })
    await browser.until(`document.getElementById('corv-profile-button').title.startsWith('After ${name}')`)
  }
  await hasLoaded('Second')
  await focusIs('cancel-delete')
  browser.press('Return')
  await focusIs('delete old')
  assert.match(await browser.evaluate(textOf(DIALOG)), /Second/)

  browser.press('shift+Tab', 'Return')
  await browser.until(`document.activeElement.value === 'Second'`)
  browser.type('Typed')
  await hasLoaded('Third')
  await becomes(() => browser.evaluate('document.activeElement.value'), 'Typed')
})

test('a profile whose avatar is no longer offered can be renamed', async () => {
  browser.press('Return')
  await closeHasFocus()
  const [, { name, avatar } = assert.fail()] = storedProfiles(base)
  assert.deepEqual([name, avatar], ['Typed', 'gone.png'])
  browser.press('Escape')
  await isClosed(DIALOG)
})

test('the card opens from a page, which has the keyboard again after Escape or a click into it', async () => {
  browser.press('ctrl+l')
  await browser.until(`document.activeElement.id === 'tab-editor-input'`)
  browser.type(`${site.address}/page\n`)
  const page = await browser.findPage('/page')
  await page.click('input')
  await page.until(`document.hasFocus() && document.activeElement.localName === 'input'`)
  for (const open of [() => browser.press('ctrl+shift+o'), () => browser.click('#corv-profile-button')]) {
    await open()
    await focusIs('sign-in')
    browser.press('Escape')
    await isClosed(CARD)
    await page.until('document.hasFocus()')
    browser.type('a')
  }
  await becomes(() => page.evaluate('document.activeElement.value'), 'aa')
  browser.press('ctrl+shift+o')
  await focusIs('sign-in')
  await page.click('input')
  await isClosed(CARD)
})
