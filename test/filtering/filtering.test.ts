import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { type Browser, startBrowser, type TabPage } from '../support/browser.ts'
import { choose } from '../support/menu.ts'
import { editAddress, openTab, typeAddress, visit } from '../support/tabs.ts'
import { becomes, keepTrying } from '../support/wait.ts'
import { ADS, openWeb } from './web.ts'

const SETTINGS = 'zuli://app/pages/settings/index.html'
const KINDS = ['fetch', 'frame', 'picture', 'script']

const userDataPath = mkdtempSync(join(tmpdir(), 'corvella-filtering-'))
let web: Awaited<ReturnType<typeof openWeb>>
let browser: Browser

const at = (site: string, path: string) => `http://${site}.localhost:${web.port}${path}`
const saved = () => JSON.parse(readFileSync(join(userDataPath, 'settings.json'), 'utf8'))
const heardFrom = (host: string) =>
  web.heard.flatMap(line => (line.startsWith(`${host}/`) ? line.slice(host.length + 1) : [])).sort()
const heardAds = () => heardFrom(new URL(ADS).host)

async function load(address: string): Promise<TabPage> {
  web.heard.length = 0
  const page = await visit(browser, address)
  await page.until('globalThis.isDone')
  return page
}

/** Waits for the load that an action causes in the shown page. */
async function reloadBy(page: TabPage, action: () => Promise<unknown>): Promise<void> {
  await page.evaluate('globalThis.isDone = false')
  web.heard.length = 0
  await action()
  await page.until('globalThis.isDone')
}

async function setInSettings(control: string, isSaved: (filtering: Record<string, unknown>) => boolean) {
  await typeAddress(browser, SETTINGS)
  const settings = await browser.findPage('settings/index.html')
  await settings.until(`document.querySelector('[name=blockingLevel]:checked') && document.hasFocus()`)
  await settings.click(`#content-blocking ${control}`)
  await keepTrying(`${control} is saved`, () => isSaved(saved().filtering))
}

const setLevel = (level: number) => setInSettings(`[value="${level}"]`, now => now.blockingLevel === level)

async function untilListsAreRead(page: TabPage): Promise<void> {
  await page.until(`fetch('${ADS}/probe', { mode: 'no-cors' }).then(() => false, () => true)`)
}

before(async () => {
  web = await openWeb()
  writeFileSync(join(userDataPath, 'customFilters.txt'), '/custom/*\n@@/custom/freed\n')
  const proxy = { type: 1, proxyRules: `127.0.0.1:${web.port}` }
  browser = await startBrowser({ userDataPath, settings: { proxy, filtering: { trackers: true } } })
  await untilListsAreRead(await load(at('news', '/empty')))
})

after(async () => {
  await browser?.close()
  web.close()
})

test("the older setting becomes level 2, where the user's own rules judge a site's own files too", async () => {
  await becomes(() => saved().filtering, { blockingLevel: 2, contentTypes: [], exceptionDomains: [] })
  await load(at('news', '/own'))
  assert.deepEqual(heardFrom('news.localhost'), ['custom/freed', 'own', 'picture'])
  await setLevel(1)
  await load(at('news', '/own'))
  assert.deepEqual(heardFrom('news.localhost'), ['custom/ad', 'custom/freed', 'own', 'picture'])
})

test('a listed host hears nothing of a page or its frames, but opens when it is typed', async () => {
  await load(at('news', '/news'))
  assert.deepEqual([heardAds(), heardFrom('fine.example')], [[], KINDS])
  await load(at('news', '/framed'))
  assert.deepEqual([heardAds(), heardFrom('fine.example')], [[], ['frame', 'picture', 'script']])
  await load(`${ADS}/typed`)
  assert.deepEqual(heardAds(), ['typed'])
})

test('the shield frees one site with the very next load, also one with a service worker', async () => {
  const first = await load(at('app', '/empty'))
  await first.evaluate(`navigator.serviceWorker.register('/worker.js').then(() => {})`)
  await first.until('navigator.serviceWorker.controller !== null')
  const page = await load(at('app', '/news'))
  assert.deepEqual([heardAds(), heardFrom('fine.example')], [[], KINDS])

  await reloadBy(page, async () => {
    await editAddress(browser)
    await browser.click('.content-blocking-button')
    await choose(browser, 'Enable content blocking for this site')
  })
  assert.deepEqual(heardAds(), KINDS)
  await load(at('news', '/news'))
  assert.deepEqual(heardAds(), [])
})

test('a page is judged by its own site from its first file on, not by the one before', async () => {
  const page = await load(at('blog', '/news'))
  await reloadBy(page, () => typeAddress(browser, '!disableblocking'))
  assert.deepEqual(heardAds(), KINDS)
  await load(at('news', '/news'))
  assert.deepEqual(heardAds(), [])
  await load(at('blog', '/news'))
  assert.deepEqual(heardAds(), KINDS)
})

test('an ad that the page still holds in memory is gone when blocking is back on', async () => {
  const page = await load(at('blog', '/cached'))
  const width = () => page.evaluate('document.images[0].naturalWidth')
  assert.equal(await width(), 8)
  await reloadBy(page, () => typeAddress(browser, '!enableblocking'))
  assert.equal(await width(), 0)
})

test('a link loses its tracking parameters in the bar of a site with a service worker too', async () => {
  const page = await load(at('shop', '/links'))
  await page.evaluate(`navigator.serviceWorker.register('/worker.js').then(() => {})`)
  await page.until('navigator.serviceWorker.controller !== null')
  await reloadBy(page, () => page.click('#tracked'))
  assert.equal(await page.evaluate('location.href'), at('shop', '/landing?q=caf%E9#top'))
})

test('tracking parameters reach no server, and all else does', async () => {
  const page = await load(at('news', '/links'))
  const options = `{ credentials: 'include', headers: { 'x-own': '1' } }`
  assert.ok(await page.evaluate(`fetch('${at('api', '/data?gclid=1&a')}', ${options}).then(({ ok }) => ok)`))
  assert.deepEqual([...new Set(heardFrom('api.localhost'))], ['data?a'])

  await reloadBy(page, () => page.click('#tracked'))
  assert.equal(await page.evaluate('location.href'), at('news', '/landing?q=caf%E9#top'))
  assert.deepEqual(web.heard, ['news.localhost/landing?q=caf%E9'])
  await browser.click('#back-button')
  await page.until(`location.pathname === '/links' && document.readyState === 'complete'`)
  await reloadBy(page, () => page.click('#send'))
  assert.deepEqual(web.heard, ['news.localhost/posted a=b'])
})

test('a listed pop-up stays shut, and another opens', async () => {
  const page = await load(at('news', '/links'))
  await page.click('#ad')
  await page.click('#fine')
  await browser.findPage('fine.example/popup')
  assert.deepEqual(heardFrom('popads.net'), [])
  await becomes(() => browser.evaluate(`document.querySelectorAll('.tab-item').length`), 2)
})

test('level 0, pictures and scripts act from the next load', async () => {
  await setLevel(0)
  await load(at('news', '/news'))
  assert.deepEqual(heardAds(), KINDS)

  await setInSettings('[name=image]', now => String(now.contentTypes) === 'image')
  await load(at('news', '/news'))
  assert.deepEqual(heardAds(), ['fetch', 'frame', 'script'])

  await setInSettings('[name=script]', now => String(now.contentTypes) === 'image,script')
  web.heard.length = 0
  const page = await visit(browser, at('news', '/news'))
  assert.deepEqual([heardAds(), await page.evaluate('typeof fetched')], [['frame'], 'undefined'])

  await setInSettings('[name=script]', now => String(now.contentTypes) === 'image')
  await setInSettings('[name=image]', now => String(now.contentTypes) === '')
  await setLevel(1)
})

test('the warning page remembers the host that is visited anyway', async () => {
  const heldBack = at('bank', '/empty')
  await typeAddress(
    browser,
    `zuli://app/pages/phishing/index.html?url=${encodeURIComponent(encodeURIComponent(heldBack))}`,
  )
  const warning = await browser.findPage('%252Fempty')
  await browser.until(
    `[...document.querySelectorAll('.tab-favicon')].some(({ src }) => src.includes('d42020'))`,
  )
  await warning.click('#ignore-button')
  await browser.findPage(heldBack)
  await becomes(() => saved().phishingWhitelist, ['bank.localhost'])
})

test('a private tab is filtered, and what was counted last survives the end', async () => {
  web.heard.length = 0
  await openTab(browser, at('secret', '/news'), 'ctrl+shift+p')
  const page = await browser.findPage(at('secret', '/news'))
  await page.until('globalThis.isDone')
  assert.deepEqual([heardAds(), heardFrom('fine.example')], [[], KINDS])

  const counted = saved().filteringBlockedCount ?? 0
  await untilListsAreRead(page)
  await browser.close()
  assert.ok(saved().filteringBlockedCount > counted)
})
