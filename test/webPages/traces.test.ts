import assert from 'node:assert/strict'
import { chmodSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs'
import { createServer } from 'node:http'
import { homedir, tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { type Browser, startBrowser } from '../support/browser.ts'
import { listen } from '../support/listen.ts'
import { engineWith } from '../support/plainChromium.ts'
import { openTab, showsTabs } from '../support/tabs.ts'

const folder = mkdtempSync(join(tmpdir(), 'corvella-traces-'))
const userDataPath = mkdtempSync(join(folder, 'profile-'))
const ICON =
  '<svg xmlns="http://www.w3.org/2000/svg" width="16" height="16"><rect width="16" height="16"/></svg>'
const FORM =
  '<form><input id="field" name="email"><input name="name"><input name="city"><input type="password"></form>'

/** The hosts that the engine asked for. */
const asked = new Set<string>()

const proxy = createServer((request, response) => {
  const { hostname, pathname } = new URL(request.url ?? '', 'http://hidden.localhost')
  asked.add(hostname)
  const isIcon = pathname.endsWith('.svg')
  // The engine notes the sites that ask for hints among its settings.
  response.writeHead(200, {
    'Content-Type': isIcon ? 'image/svg+xml' : 'text/html',
    'Accept-CH': 'sec-ch-ua-model',
  })
  const link = pathname === '/bare' ? '' : `<link rel="icon" href="${pathname}.svg">`
  response.end(isIcon ? ICON : `<title>form</title>${link}${FORM}`)
}).on('connect', (request, socket) => {
  asked.add(request.url?.split(':')[0] ?? '')
  socket.destroy()
})
const { port, close } = await listen(proxy)

async function clearEverything(browser: Browser): Promise<void> {
  browser.press('ctrl+shift+Delete')
  await browser.until(`document.activeElement.id === 'corv-cd-range' && document.hasFocus()`)
  await browser.evaluate(`{
    const range = document.activeElement
    range.value = 'all'
    range.dispatchEvent(new Event('change', { bubbles: true }))
  }`)
  // Cookies and permissions are not chosen yet.
  browser.press('Tab', 'Tab', 'Tab', 'space', 'Tab', 'Tab', 'space', 'Tab', 'Tab', 'Return')
  await browser.until(`document.querySelectorAll('.corv-cd-done-head.is-ok ~ .corv-cd-done li').length === 5`)
  browser.press('Return')
  await browser.until(`!document.querySelector('#corv-clear-data')?.checkVisibility()`)
}

before(async () => {
  // The setting would come too late for what the engine asks at its start.
  const environment = engineWith(folder, `--proxy-server=127.0.0.1:${port}`)
  chmodSync(userDataPath, 0o755)

  const browser = await startBrowser({ userDataPath, environment })
  try {
    await browser.launchAgain('http://shop.example/public')
    await showsTabs(browser, '[form]')
    await browser.launchAgain('http://cleared.example/bare')
    await showsTabs(browser, 'form', '[form]')
    const bare = await browser.findPage('/bare')
    await bare.click('#field')
    browser.press('ctrl+plus')
    await bare.until('devicePixelRatio > 1')
    browser.press('ctrl+w')
    await showsTabs(browser, '[form]')
    await clearEverything(browser)
    await openTab(browser, `http://hidden.localhost:${port}/unspoken-zq7`, 'ctrl+shift+p')
    const page = await browser.findPage('/unspoken-zq7')
    await page.click('#field')
    browser.type('wrnog ')
    browser.press('ctrl+plus')
    await page.until('devicePixelRatio > 1')
    page.crash()
    await showsTabs(browser, 'form', '[Something went wrong.]')
  } finally {
    await browser.close()
  }
})

after(() => {
  close()
  rmSync(folder, { recursive: true, force: true })
})

/** Of the profile and, where the engine keeps something outside it, of the home folder. */
const filesWith = (text: string) =>
  [userDataPath, homedir()]
    .flatMap(place => readdirSync(place, { recursive: true, withFileTypes: true }))
    .filter(entry => entry.isFile())
    .map(entry => join(entry.parentPath, entry.name))
    .filter(file => (['utf8', 'utf16le'] as const).some(code => readFileSync(file).includes(text, 0, code)))

test("no part of a private tab's address stays on the disk, also when its page has crashed", () => {
  assert.notDeepEqual(filesWith('shop.example'), [])
  assert.deepEqual([...filesWith('hidden.localhost'), ...filesWith('unspoken-zq7')], [])
})

test('nothing of a closed page stays once all browsing data is cleared', () => {
  assert.deepEqual(filesWith('cleared.example'), [])
})

test('the engine asks for nothing but the pages', () => {
  assert.deepEqual([...asked].sort(), ['cleared.example', 'hidden.localhost', 'shop.example'])
})

test('no other user can look into a profile, also one that was there before', () => {
  assert.equal(statSync(userDataPath).mode & 0o777, 0o700)
})
