import assert from 'node:assert/strict'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { pathToFileURL } from 'node:url'
import sharp from 'sharp'
import { PDF_VIEWER, viewerAddress } from '../../ext/viewers/addresses.ts'
import type { Place } from '../../messages/places/places.ts'
import type { Capture } from '../../messages/tools.ts'
import { type BrowserWithBridge, callTool, startWithBridge } from '../support/bridge.ts'
import type { TabPage } from '../support/browser.ts'
import { pasted } from '../support/clipboard.ts'
import { answerSaveDialog } from '../support/fileChooser.ts'
import { invoke } from '../support/ipc.ts'
import {
  behindLogin,
  HTML,
  logIn,
  openProxiedWeb,
  type ProxiedWeb,
  type Route,
  redirect,
} from '../support/proxiedWeb.ts'
import { showsTabs, typeAddress, visit } from '../support/tabs.ts'
import { becomes } from '../support/wait.ts'
import { makePDF } from './makePDF.ts'

const SITE = 'http://books.example'
const LINKS = [
  2,
  `${SITE}/shelf`,
  'https://app.zuli.invalid/pages/settings/index.html',
  'ftp://books.example/',
]
const DRAWN = `[...document.querySelectorAll('.page:has(canvas)')].map(page => Number(page.dataset.pageNumber))`
const COUNTER = `document.querySelector('#page-counter input').value`

let web: ProxiedWeb
let browser: BrowserWithBridge
let small: Buffer

const asPDF =
  (bytes: Buffer | string): Exclude<Route, string> =>
  response =>
    response.writeHead(200, { 'Content-Type': 'application/pdf' }).end(bytes)

/** Gives each answer once. */
const inTurn =
  (...answers: Route[]): Route =>
  (response, request) =>
    (answers.shift() as Exclude<Route, string>)(response, request)

before(async () => {
  small = await makePDF({ pages: 3, title: 'A small book', links: LINKS })
  web = await openProxiedWeb({
    'books.example/login': logIn,
    'books.example/shelf': `<title>Shelf</title><a id="long" href="/long.pdf">Long</a>
      <form method="post" action="/receipt"><button>Pay</button></form>`,
    'books.example/small.pdf': behindLogin(asPDF(small)),
    'books.example/long.pdf': asPDF(await makePDF({ pages: 300 })),
    'books.example/damaged.pdf': asPDF('%PDF-1.4 and no more'),
    'books.example/receipt': asPDF(small),
    'books.example/order': (response, { headers }) =>
      response.writeHead(200, HTML).end(`<title>Order by ${headers.cookie ?? 'nobody'}</title>`),
    'evil.example/read.pdf': inTurn(asPDF(small), redirect(`${SITE}/order`)),
    'evil.example/saved.pdf': inTurn(asPDF(small), asPDF('damaged'), redirect(`${SITE}/order`)),
  })
  browser = await startWithBridge({ settings: { ...web.settings, bridgeAlwaysAllow: true } })
})

after(async () => {
  await browser.close()
  web.close()
})

async function viewerOf(url: string): Promise<TabPage> {
  const page = await browser.findPage(`?url=${encodeURIComponent(url)}`)
  await page.until(`!document.body.ariaBusy && document.querySelector('.textLayer')`)
  return page
}

async function open(url: string): Promise<TabPage> {
  await typeAddress(browser, url)
  return viewerOf(url)
}

async function copies(pages: number): Promise<void> {
  const book = Array.from({ length: pages }, (_, index) => `Page ${index + 1} of the book`)
  await becomes(() => String(pasted('UTF8_STRING')), [...book, 'zebra'].join('\n'))
}

async function enterPage(page: TabPage, text: string): Promise<void> {
  await page.click('#page-counter')
  await page.until(`document.activeElement.matches('input') && document.hasFocus()`)
  browser.type(text)
  browser.press('Return')
  await page.until(`!document.activeElement.matches('input')`)
}

test('a PDF behind a login opens with its text, and is saved and printed', async () => {
  await visit(browser, `${SITE}/login`)
  const page = await open(`${SITE}/small.pdf`)
  await showsTabs(browser, '[A small book]')
  await page.click('.textLayer span')
  await page.evaluate(`getSelection().selectAllChildren(document.querySelector('.textLayer'))`)
  assert.equal(await page.evaluate('getSelection().toString().trim()'), 'Page 1 of the book')
  browser.press('ctrl+a', 'ctrl+c')
  await copies(3)

  await page.evaluate(
    `print = () => { globalThis.printed = [...document.images].map(image => image.naturalWidth) }`,
  )
  browser.press('ctrl+p')
  await becomes(() => page.evaluate('globalThis.printed'), [2550, 2550, 2550])

  const saved = join(browser.userDataPath, 'saved.pdf')
  browser.press('ctrl+s')
  assert.equal(await answerSaveDialog(browser, saved), 'small.pdf')
  await becomes(() => existsSync(saved) && readFileSync(saved).equals(small), true)
})

test('zoom draws the pages anew; the dark theme can invert them', async () => {
  const page = await viewerOf(`${SITE}/small.pdf`)
  const width = await page.evaluate(`document.querySelector('canvas').width`)
  await page.click('.textLayer span')
  browser.press('ctrl+equal')
  await page.until(`document.querySelector('canvas').width > ${width}`)
  browser.press('ctrl+0')
  await page.until(`document.querySelector('canvas').width === ${width}`)

  await page.click('#settings-button')
  await page.click('[data-theme=dark]')
  await page.click('#invert-pdf-checkbox')
  await page.until(`getComputedStyle(document.querySelector('canvas')).filter.includes('invert')`)
})

test('a picture of the document shows all of its pages', async () => {
  const tabId = await browser.evaluate(`document.querySelector('.tab-item.active').dataset.tab`)
  const wanted = { tabId, mode: 'full', room: { width: 1000, height: 4000 } }
  const { dataUrl, width, height } = await invoke<Capture>(browser, 'tools:capture', wanted)
  const picture = sharp(Buffer.from(dataUrl.split(',')[1]!, 'base64')).resize(width, height)
  for (const part of [0, 1, 2]) {
    const area = {
      left: width >> 2,
      top: Math.floor((part * height) / 3) + 50,
      width: width >> 1,
      height: 200,
    }
    const { channels } = await sharp(await picture.clone().extract(area).png().toBuffer()).stats()
    assert.ok(channels[0]!.min < 100, `page ${part + 1} has its words`)
  }
})

test('links lead to their page and to the web, and nowhere else', async () => {
  const page = await viewerOf(`${SITE}/small.pdf`)
  const outer = `[...document.querySelectorAll('.linkAnnotation:not([data-internal-link]) a[href]')].map(a => a.href)`
  assert.deepEqual(await page.evaluate(outer), [`${SITE}/shelf`])
  await page.click('[data-internal-link] a')
  await page.until(`${COUNTER} === '3'`)
  await enterPage(page, '1')
  await page.click('a[href$=shelf]')
  await showsTabs(browser, '[Shelf]')

  await typeAddress(browser, `${SITE}/small.pdf#page=3`)
  const atPage = await browser.findPage(`${encodeURIComponent('#page=3')}#page=3`)
  await atPage.until(`${COUNTER} === '3'`)
  await visit(browser, `${SITE}/shelf`)
})

test('the star saves the address of the PDF, and takes away a bookmark of its viewer', async () => {
  const url = `${SITE}/small.pdf`
  const old = viewerAddress(PDF_VIEWER, url)
  const ask = <Answer>(action: string, pageData: object) =>
    invoke<Answer>(browser, 'placesRequest', { action, pageData })
  const bookmarked = async () => {
    const known = await Promise.all([old, url].map(each => ask<Place | null>('getPlace', { url: each })))
    return known.map(place => place?.isBookmarked === true)
  }
  await ask('updatePlace', { url: old, title: 'Mine', isBookmarked: true })
  await open(url)
  browser.press('ctrl+d')
  await browser.until(`document.querySelector('.bookmark-editor')`)
  assert.deepEqual(await bookmarked(), [true, false])
  await browser.click('.bookmark-editor [aria-label="Delete bookmark"]')
  await browser.until(`document.querySelector('.bookmarks-button').ariaPressed === 'false'`)
  browser.press('ctrl+d')
  await becomes(bookmarked, [false, true])
  browser.press('Escape', 'Escape')
  await visit(browser, `${SITE}/shelf`)
})

test('a long PDF opens behind, goes to any page at once, and keeps few drawings', async () => {
  await (await browser.findPage('/shelf')).click('#long', 2)
  await showsTabs(browser, '[Shelf]', 'long.pdf')
  await browser.findPage(encodeURIComponent('/long.pdf'))
  browser.press('ctrl+Tab')
  const page = await viewerOf(`${SITE}/long.pdf`)
  await enterPage(page, '250')
  await becomes(() => page.evaluate(DRAWN), [247, 248, 249, 250, 251, 252, 253])
  for (const nonsense of ['0', '301', 'x']) {
    await enterPage(page, nonsense)
    assert.equal(await page.evaluate(COUNTER), '250')
  }
})

test('find and copy reach pages that were never drawn, and find marks the word in its place', async () => {
  const page = await viewerOf(`${SITE}/long.pdf`)
  browser.press('ctrl+f')
  await browser.until(`document.activeElement.id === 'findinpage-input' && document.hasFocus()`)
  const findsOne = () =>
    browser.until(`document.getElementById('findinpage-count').textContent === '1 of 1 match'`)
  // The page counter says it too, and is no part of the document.
  browser.type('250')
  await findsOne()
  browser.press('ctrl+a')
  browser.type('zebra')
  await findsOne()
  await page.until(`[...CSS.highlights.get('corvella-find-active')].some(range => {
    const { top, height } = range.getBoundingClientRect()
    return range.toString() === 'zebra' && top > 0 && top < innerHeight && height > 10
  })`)
  browser.press('Escape')
  await page.until(`!document.body.matches('.finding') && document.hasFocus()`)

  browser.press('ctrl+a', 'ctrl+c')
  await copies(300)

  const text = await callTool(await browser.connect(), 'read_page')
  assert.match(text, /\nPage text:\n.*\nPage 1 of the book\n.*\nPage 250 of the book\n.*\nzebra\n/s)

  // It is too long to be printed.
  browser.press('ctrl+p')
  assert.equal(await answerSaveDialog(browser), 'long.pdf')
})

test('a local PDF opens in the viewer, and a damaged one is offered as a download', async () => {
  const file = join(browser.userDataPath, 'a book.pdf')
  writeFileSync(file, small)
  await open(pathToFileURL(file).href)

  await typeAddress(browser, `${SITE}/damaged.pdf`)
  assert.equal(await answerSaveDialog(browser), 'damaged.pdf')
  const page = await browser.findPage(encodeURIComponent('/damaged.pdf'))
  await page.until(`document.getElementById('failure').checkVisibility()`)
})

test('a server cannot aim the later requests for its PDF at a site where the user is logged in', async () => {
  await visit(browser, `${SITE}/login`)
  await typeAddress(browser, 'http://evil.example/read.pdf')
  await showsTabs(browser, 'Shelf', '[Order by nobody]')

  await typeAddress(browser, 'http://evil.example/saved.pdf')
  await browser.until(`document.body.textContent.includes('redirected to an address that is not allowed')`)
  assert.equal(web.heard.filter(address => address.endsWith('/order')).length, 1)
})

test('the answer to a form stays where it is, and a viewer takes no address of another kind', async () => {
  const shelf = await visit(browser, `${SITE}/shelf`)
  await browser.evaluate(`globalThis.told = []
    for (const name of ['openPDF', 'set-file-view']) corvellaWindow.endpoint.on(name, ({ url }) => told.push(name + url))`)
  await shelf.click('button')
  await browser.until('told.length > 0')

  const settings = 'zuli://app/pages/settings/index.html'
  await typeAddress(browser, viewerAddress(PDF_VIEWER, settings))
  const page = await browser.findPage(encodeURIComponent(settings))
  await page.until('globalThis.parentProcessActions')
  assert.equal(await page.evaluate(`parentProcessActions.startFindInPage()`), false)
  assert.doesNotMatch(await browser.evaluate('told.join()'), /openPDF/)
})
