import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { type Browser, startBrowser } from '../support/browser.ts'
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

  await browser.click(pinnedButton(made))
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
  await options.evaluate('window.close()')

  const manifest = readFileSync(join(path, 'manifest.json'), 'utf8')
  await workerOf(browser, made, '(globalThis.isOld = true)')
  writeFileSync(join(path, 'manifest.json'), manifest.replace('https://example.com/*', 'http://127.0.0.1/*'))
  await workerOf(browser, made, '!globalThis.isOld')
  const page = await visit(browser, web.at('greeted'))
  await page.until(`document.body.parentElement.textContent.includes('Hello from your extension')`)
})
