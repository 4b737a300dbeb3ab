import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import { type Browser, startBrowser, type TabPage } from '../support/browser.ts'
import { openTab, visit } from '../support/tabs.ts'
import { becomes } from '../support/wait.ts'
import { hasFocus, open, openWeb, PRIVATE_TAB, readStored, temporaryFolder, type Web } from './support.ts'

const options = { userDataPath: temporaryFolder() }
let web: Web
let browser: Browser

before(async () => {
  web = await openWeb(() => `<a href="${web.origin('other')}/linked">link</a>`)
  browser = await startBrowser(options)
})

after(async () => {
  await browser.close()
  web.close()
})

const isAt = (page: TabPage, percent: number) =>
  becomes(() => page.evaluate('Math.round(devicePixelRatio * 100)'), percent)

/** By its tooltip; empty while there is none. */
const showsMagnifier = (tooltip: string) =>
  becomes(
    () =>
      browser.evaluate(`[document.getElementById('corv-zoom-btn')].map(it => it.hidden ? '' : it.title)[0]`),
    tooltip,
  )

test("a tab's zoom is its host's: other tabs follow, and a link to another host leaves it behind", async () => {
  const first = await open(browser, `${web.origin('docs')}/first`)
  const second = await open(browser, `${web.origin('docs')}/second`)
  await showsMagnifier('')
  browser.press('ctrl+equal')
  await browser.click('#corv-zoom-btn')
  await hasFocus(browser, '[data-key="in"]')
  browser.press('Return')
  await showsMagnifier('Zoom: 140% for docs.localhost')
  await isAt(first, 140)
  browser.press('Escape')

  await second.click('a')
  await isAt(second, 100)
  await showsMagnifier('')
  await isAt(first, 140)
})

test("the source of a page has its host's zoom, and each page of the browser's own another one", async () => {
  const page = await browser.findPage('/first')
  await browser.click('.tab-item[title*="first"]')
  await isAt(page, 140)
  browser.press('ctrl+u')
  await isAt(await browser.findPage('/first', `document.querySelector('.line-content') !== null`), 140)
  await isAt(page, 140)
  browser.press('ctrl+w')
  browser.press('ctrl+comma')
  const settings = await browser.findPage('settings/index.html', 'document.hasFocus()')
  browser.press('ctrl+plus')
  await isAt(settings, 120)
  // A server that is down, whose error page is another one of the browser's.
  await openTab(browser, '127.0.0.1:9')
  await browser.until(`document.querySelector('.tab-item.active').title.startsWith('An error')`)
  await isAt(settings, 120)
})

test('a link that opens a new tab shows it with the zoom of its host', async () => {
  const page = await open(browser, `${web.origin('other')}/opener`)
  browser.press('ctrl+equal')
  await isAt(page, 120)
  await page.click('a', 2)
  await isAt(await browser.findPage('/linked', 'document.hidden'), 120)
  browser.press('ctrl+0')
  await isAt(page, 100)
})

test('a private tab takes the stored zoom and keeps its own changes to itself', async () => {
  const secret = await open(browser, `${web.origin('docs')}/secret`, PRIVATE_TAB)
  await isAt(secret, 140)
  browser.press('ctrl+minus')
  await showsMagnifier('Zoom: 120%')
  await isAt(await visit(browser, `${web.origin('docs')}/secret-too`), 120)
  await isAt(await browser.findPage('/first'), 140)
})

test('the zoom survives a restart, and Reset takes it away', async () => {
  await browser.close()
  assert.deepEqual(readStored(browser, 'siteZoom.json'), { version: 1, hosts: { 'docs.localhost': 1.4 } })
  browser = await startBrowser(options)
  const page = await open(browser, `${web.origin('docs')}/later`)
  await isAt(page, 140)
  await browser.click('#corv-zoom-btn')
  await browser.click('[data-key="reset"]')
  await showsMagnifier('')
  await becomes(() => readStored(browser, 'siteZoom.json').hosts, {})
})
