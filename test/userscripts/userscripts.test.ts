import assert from 'node:assert/strict'
import { existsSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { type Browser, startBrowser, type TabPage } from '../support/browser.ts'
import { choose, menuItems } from '../support/menu.ts'
import { HTML, openProxiedWeb, type ProxiedWeb, type Route } from '../support/proxiedWeb.ts'
import { typeAddress, visit } from '../support/tabs.ts'
import { becomes } from '../support/wait.ts'

const POLICY = "default-src 'none'; require-trusted-types-for 'script'"
const strict: Route = response =>
  response.writeHead(200, { ...HTML, 'Content-Security-Policy': POLICY }).end('<h1>A page</h1>')

const mark = (name: string) => `(window.ran ??= []).push('${name}') // without a line end`

/** As published ones are written. */
const published = (name: string, ...lines: string[]) =>
  [
    '\uFEFF// ==UserScript==',
    `// @name\t\t${name}`,
    '// @grant\t\tnone',
    ...lines,
    '// ==/UserScript==',
    mark(name),
  ].join('\r\n')

const SCRIPTS = {
  'a-broken.js': published('Broken', '// @match\t*://*/*').replace('push(', 'push(('),
  'bank.js': published('Bank', '// @match\t\thttp://bank.example/*', '// @exclude\t*/logout'),
  'global.js': mark('global'),
  'menu.js': published('Tidy up', '// @match\thttp://bank.example/*', '// @run-at\tcontext-menu'),
}

let web: ProxiedWeb
let browser: Browser
let folder: string

before(async () => {
  web = await openProxiedWeb({
    'bank.example/': strict,
    'bank.example/logout': strict,
    'evil.example/': strict,
  })
  browser = await startBrowser({ settings: web.settings })
  folder = join(browser.userDataPath, 'userscripts')
})

after(async () => {
  await browser.close()
  web.close()
})

const hasScripts = (count: number) =>
  becomes(
    () => browser.evaluate(`corvellaWindow.endpoint.invoke('getUserscripts').then(all => all.length)`),
    count,
  )

const hasRun = (page: TabPage, ...names: string[]) => becomes(() => page.evaluate('window.ran'), names)

async function openSettings(): Promise<TabPage> {
  await typeAddress(browser, 'zuli://settings')
  const page = await browser.findPage('/settings/index.html')
  await page.until(
    `document.getElementById('checkbox-userscripts').scrollIntoView({ block: 'center', behavior: 'instant' }), true`,
  )
  return page
}

test('switched on in the Settings, the folder is made and watched, also after it was removed', async () => {
  const settings = await openSettings()
  await settings.click('#checkbox-userscripts')
  await settings.until(`document.getElementById('userscripts-show-directory').checkVisibility()`)
  await becomes(() => existsSync(folder), true)
  writeFileSync(join(folder, 'first.js'), mark('first'))
  await hasScripts(1)

  rmSync(folder, { recursive: true })
  await hasScripts(0)
  await becomes(() => existsSync(folder), true)
  for (const [file, text] of Object.entries(SCRIPTS)) writeFileSync(join(folder, file), text)
  await hasScripts(4)
})

test('a script runs once on its own site, under a strict policy and with two windows open', async () => {
  await browser.evaluate('globalThis.isFirst = true')
  browser.press('shift+ctrl+n')
  const second = await browser.findWindow('!globalThis.isFirst && document.hasFocus()')
  await second.until(`document.activeElement.id === 'tab-editor-input'`)
  browser.type('http://bank.example/?second')
  browser.press('Return')
  await hasRun(await browser.findPage('?second'), 'Bank', 'global')
  await second.evaluate(`void corvellaWindow.endpoint.send('close')`)
  await (await browser.findPage('/settings/index.html')).until('document.hasFocus()')

  await hasRun(await visit(browser, 'http://bank.example/logout'), 'global')
  await hasRun(await visit(browser, 'http://evil.example/?http://bank.example/'), 'global')
})

test('a script runs from the page menu and by its name, but never in a page of the browser', async () => {
  const page = await visit(browser, 'http://bank.example/?menu')
  await page.click('h1', 3)
  assert.deepEqual(
    (await menuItems(browser)).slice(-2).map(item => item.trim()),
    ['Run userscript', 'Tidy up'],
  )
  await choose(browser, 'Tidy up')
  await hasRun(page, 'Bank', 'global', 'Tidy up')
  await typeAddress(browser, '!run tI')
  await hasRun(page, 'Bank', 'global', 'Tidy up', 'Tidy up')

  const settings = await openSettings()
  await browser.evaluate(`corvellaWindow.endpoint.invoke('runUserscript',
    { tabId: document.querySelector('.tab-item.active').dataset.tab, file: 'global.js', mustMatch: false })`)
  await settings.click('#checkbox-userscripts')
  await hasScripts(0)
  assert.equal(await settings.evaluate('window.ran'), undefined)
})
