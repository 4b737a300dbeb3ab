import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import type { PermissionList } from '../../messages/sites/siteData.ts'
import { type Browser, startBrowser, type TabPage } from '../support/browser.ts'
import { invoke } from '../support/ipc.ts'
import { choose } from '../support/menu.ts'
import { visit } from '../support/tabs.ts'
import { becomes } from '../support/wait.ts'
import { hasFocus, open, openWeb, PRIVATE_TAB, temporaryFolder, textsOf, type Web } from './support.ts'

const COOKIES = [
  'session=secret-value; HttpOnly',
  'apart=secret-value; Secure; SameSite=None; Partitioned',
  '<img onerror alert(1) src>=secret-value; Max-Age=999',
]

const STORE = `(async () => {
  localStorage.kept = 1
  await new Promise(end => { indexedDB.open('kept').onsuccess = ({ target }) => end(target.result.close()) })
  await (await caches.open('kept')).put('/kept', new Response('x'.repeat(50000)))
  await navigator.serviceWorker.register('/worker.js')
  await navigator.serviceWorker.ready
})()`
const STORED = `(async () => [localStorage, await indexedDB.databases(), await caches.keys(),
  await navigator.serviceWorker.getRegistrations()].map(({ length }) => length))()`
const SENT_COOKIES = `fetch('/cookies').then(answer => answer.json())`

const DAY = 86_400_000

let web: Web
let browser: Browser
let lateRequests = 0

before(async () => {
  web = await openWeb(({ url, headers }, response) => {
    if (url?.startsWith('/in')) response.setHeader('Set-Cookie', COOKIES)
    if (url === '/late') response.setHeader('Cache-Control', 'max-age=9999').end(String(++lateRequests))
    else if (url === '/worker.js') response.setHeader('Content-Type', 'text/javascript').end()
    else if (url === '/cookies') response.end(String(headers.cookie?.split(';').length ?? 0))
    else return '<p id="text" style="position:fixed;right:20px;bottom:20px">text</p>'
    return undefined
  })
  const userDataPath = temporaryFolder()
  const seed = (name: string, value: object) => writeFileSync(join(userDataPath, name), JSON.stringify(value))
  const old = { camera: { setting: 'block', at: Date.now() - DAY } }
  seed('sitePermissions.json', { version: 1, sites: { 'https://old.example': old } })
  const download = (id: string, startedAt: number) => ({
    id: id.repeat(16),
    name: id,
    path: join(userDataPath, id),
    url: `https://old.example/${id}`,
    state: 'completed',
    startedAt,
  })
  seed('downloadHistory.json', {
    version: 1,
    items: [download('a', Date.now()), download('b', Date.now() - DAY)],
  })
  browser = await startBrowser({ userDataPath })
})

after(async () => {
  await browser.close()
  web.close()
})

async function signIn(name: string, path = '/in', key?: string): Promise<TabPage> {
  const page = await open(browser, web.origin(name) + path, key)
  await page.evaluate(STORE)
  return page
}

const holds = (page: TabPage) => Promise.all([page.evaluate(SENT_COOKIES), page.evaluate(STORED)])
const EVERYTHING = [3, [1, 1, 1, 1]]
const NOTHING = [0, [0, 0, 0, 0]]

const shows = (selector: string, ...texts: string[]) => becomes(() => textsOf(browser, selector), texts)
const isGone = (selector: string) =>
  browser.until(`!document.querySelector('${selector}')?.checkVisibility()`)

async function clearThroughPopover(): Promise<void> {
  await browser.click('#omnibox-icon')
  await shows('.corv-si-cookies strong', '3 cookies in use')
  await browser.click('[data-key="clear"]')
  await hasFocus(browser, '[data-key="confirm"]')
  browser.press('Return')
  await shows('.corv-si-cookies strong', '0 cookies in use')
}

async function chooseInMenu(...labels: string[]): Promise<void> {
  await browser.click('#menu-button')
  for (const label of labels) await choose(browser, label)
}

/** Has the next request of this name fail, as it would in the main process. */
const failNext = (name: string) =>
  browser.evaluate(`{
    const { endpoint } = corvellaWindow
    const { invoke } = endpoint
    endpoint.invoke = (name, data) => {
      if (name !== '${name}') return invoke(name, data)
      endpoint.invoke = invoke
      return Promise.resolve({ ok: false, error: 'The disk is full.' })
    }
  }`)

test('the popover clears one site, in a private tab only there, and closes at a click into the page', async () => {
  const bank = await signIn('bank')
  const shop = await signIn('shop')
  const secret = await signIn('bank', '/in-private', PRIVATE_TAB)
  await clearThroughPopover()
  assert.deepEqual(await textsOf(browser, '.corv-si-foot button, .corv-si-section'), [
    'Clear data for this site',
  ])
  await secret.click('#text')
  await isGone('.corv-si-pop')
  assert.deepEqual([await holds(secret), await holds(bank)], [NOTHING, EVERYTHING])

  browser.press('ctrl+w')
  await shows('.tab-item.active .title', 'shop/in')
  await clearThroughPopover()
  assert.deepEqual([await holds(shop), await holds(bank)], [NOTHING, EVERYTHING])
  browser.press('Escape')
  await shop.until('document.hasFocus()')
})

test('Site settings lists and deletes a site with its sub-domains, by keyboard alone', async () => {
  const mail = await signIn('mail.post')
  const chat = await signIn('chat.post')
  await chooseInMenu('Site settings...')
  await hasFocus(browser, '.corv-sd-input')
  browser.press('shift+Tab', 'Right', 'Tab')
  await shows('.corv-sd-status', '2 sites, 9 cookies')
  browser.type('chat.post.localhost')
  await shows('.corv-sd-status', '1 of 2 sites, 9 cookies')
  browser.press('ctrl+a')
  browser.type('post')
  await shows('.corv-sd-status', '1 of 2 sites, 9 cookies')
  assert.match((await textsOf(browser, '.corv-sd-row-sub'))[0]!, /^6 cookies · \d+ KB stored$/)

  browser.press('Tab', 'Tab', 'Return')
  await browser.until(`document.querySelectorAll('.corv-sd-table tbody tr').length === 6`)
  assert.ok((await textsOf(browser, '.corv-sd-mono')).includes('<img onerror alert(1) src>'))
  assert.doesNotMatch(
    JSON.stringify(await invoke(browser, 'site:cookieDetails', 'post.localhost')),
    /secret-value/,
  )

  browser.press('Tab', 'Return')
  await shows('.toast', 'Deleted 6 cookies and the stored data of post.localhost.')
  await hasFocus(browser, '.corv-sd-input')
  assert.deepEqual([await holds(mail), await holds(chat)], [NOTHING, NOTHING])
})

test('"Delete all" can be taken back, and tried again after a failure', async () => {
  const bank = await browser.findPage(`${web.origin('bank')}/in`)
  browser.press('Tab', 'Return')
  await hasFocus(browser, '[data-key="confirm"]')
  browser.press('Escape')
  await hasFocus(browser, '[data-key="delete-all"]')

  await failNext('site:deleteAllSites')
  browser.press('Return', 'Return')
  await shows('.toast', 'The disk is full.')
  assert.deepEqual(await holds(bank), EVERYTHING)
  await hasFocus(browser, '[data-key="confirm"]')
  browser.press('Return')
  await shows('.corv-sd-empty', 'No cookies or site data stored.')
  assert.deepEqual(await holds(bank), NOTHING)
  browser.press('Escape')
  await isGone('#corv-site-settings')
})

test('a permission is changed from the popover on, and a change that fails is put back', async () => {
  const SELECT = `document.querySelector('.corv-sd-perm [data-key="geolocation"]')`
  async function allowLocation(): Promise<void> {
    await browser.click('.corv-sd-perm [data-key="geolocation"]')
    await browser.click('[data-key="geolocation"] [value="allow"]')
  }
  await browser.click('#omnibox-icon')
  await browser.click('[data-key="settings"]')
  await failNext('site:setPermission')
  await allowLocation()
  await shows('.toast', 'The disk is full.')
  await browser.until(`${SELECT}.value === 'default'`)
  await allowLocation()
  await browser.until(`document.querySelector('.toast')?.textContent.includes(': allowed.')`)
  await browser.click('[data-key="back"]')
  await shows('.corv-sd-row-sub', 'Location: Allowed', 'Camera: Blocked')
  browser.press('Escape')
  await isGone('#corv-site-settings')
})

test("emptying a site's cache brings a late file from the server again, and keeps the cookies", async () => {
  const page = await visit(browser, `${web.origin('cached')}/in`)
  await visit(browser, `${web.origin('cached')}/next`)
  const LATE = `fetch('/late').then(answer => answer.text())`
  assert.deepEqual([await page.evaluate(LATE), await page.evaluate(LATE)], ['1', '1'])
  await page.evaluate('self.isOld = true')
  await chooseInMenu('Developer', "Empty this site's cache and hard reload")
  await page.until(`!self.isOld && document.readyState === 'complete'`)
  assert.deepEqual([await page.evaluate(LATE), await page.evaluate(SENT_COOKIES)], ['2', 3])
})

test('Tab takes the row that the arrow keys have reached in a list', async () => {
  browser.press('ctrl+shift+Delete')
  await hasFocus(browser, '#corv-cd-range')
  browser.press('space')
  await hasFocus(browser, '#corv-cd-range option')
  browser.press('Down', 'Tab')
  await shows('.corv-cd-warn', 'Note: cached files will be cleared for all time, not only the last 24 hours.')
  browser.press('Escape')
  await isGone('#corv-clear-data')
})

test('clearing the last hour leaves what is older, and the bookmarks; a step that fails says so', async () => {
  const keep = (url: string, fields: object) =>
    invoke(browser, 'placesRequest', { action: 'updatePlace', pageData: { url, ...fields } })
  await keep('https://old.example/', { lastVisit: Date.now() - DAY })
  await keep('https://recent.example/', { lastVisit: Date.now() })
  await keep('https://marked.example/', { lastVisit: Date.now(), isBookmarked: true })

  async function clear(): Promise<void> {
    browser.press('ctrl+shift+Delete')
    await hasFocus(browser, '#corv-cd-range')
    await shows('.corv-cd-warn', 'Note: cached files will be cleared for all time, not only the last hour.')
    browser.press('Tab', 'Tab', 'Tab', 'Tab', 'Tab', 'space', 'Tab', 'Tab', 'Return')
    await hasFocus(browser, '[data-key="done"]')
  }
  const lists = (page: string) => `document.getElementById('searchbar').innerText.includes('${page}')`
  browser.press('ctrl+shift+h')
  await browser.until(`${lists('recent')} && ${lists('old')}`)
  await failNext('dl:clearSince')
  await clear()
  await browser.until(`!${lists('recent')} && ${lists('old')}`)
  await shows('.corv-cd-done-head', 'Some data could not be cleared')
  await shows('.corv-cd-done .is-error', 'Download historyThe disk is full.')
  await shows('.corv-cd-done li:last-child', 'Site permissions1 decision (last hour)')
  browser.press('Return')
  await isGone('#corv-clear-data')
  await clear()
  await shows('.corv-cd-done-head', 'Cleared')

  const places = await invoke<{ url: string }[]>(browser, 'placesRequest', { action: 'getAllPlaces' })
  const old = places.map(({ url }) => url).filter(url => !url.includes('cached'))
  assert.deepEqual(old.sort(), ['https://marked.example/', 'https://old.example/'])
  const { items } = await invoke<{ items: { name: string }[] }>(browser, 'dl:list')
  const { sites } = await invoke<PermissionList>(browser, 'site:permissions')
  assert.deepEqual(
    [items.map(({ name }) => name), sites.map(({ origin }) => origin)],
    [['b'], ['https://old.example']],
  )
})
