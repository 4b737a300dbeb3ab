import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { type Browser, type BrowserWindow, startBrowser } from '../support/browser.ts'
import { answerSaveDialog } from '../support/fileChooser.ts'
import { choose } from '../support/menu.ts'
import { showsTabs } from '../support/tabs.ts'
import { becomes } from '../support/wait.ts'
import { INSTALLER, openFeedServer } from './feedServer.ts'

const release = (fields: object = {}) => ({
  body: JSON.stringify({
    version: '99.0.0',
    releaseTime: 1,
    releaseHeadline: 'Faster\nthan ever',
    releaseNotes: '/notes',
    download: { url: '/moved?to=/setup.deb', size: 1536 },
    ...fields,
  }),
})

let feed: Awaited<ReturnType<typeof openFeedServer>>
let browser: Browser

before(async () => {
  feed = await openFeedServer(release())
  const environment = {
    CORVELLA_UPDATE_URL: `${feed.address}/api/v1/updates/latest`,
    CORVELLA_UPDATE_CHECK_DELAY: '0',
    CORVELLA_UPDATE_LIMIT: '4000',
  }
  browser = await startBrowser({ environment })
})

after(async () => {
  await browser.close()
  feed.close()
})

const pillSays = ({ evaluate }: BrowserWindow, expected: string | null) =>
  becomes(() => evaluate(`document.querySelector('#update-button:not([hidden])')?.title ?? null`), expected)

async function boxText(): Promise<string> {
  await browser.until(`document.activeElement.closest('.message-box')`)
  return browser.evaluate(`[...document.querySelectorAll('.message-box :is(h2, .dialog-description)')]
    .map(part => part.textContent).join(': ')`)
}

async function dismissBox(): Promise<string> {
  const text = await boxText()
  browser.press('Escape')
  await browser.until(`!document.querySelector('.message-box')`)
  return text
}

async function checkNow(answer: typeof feed.answer): Promise<void> {
  feed.answer = answer
  await browser.click('#menu-button')
  await choose(browser, 'Help')
  await choose(browser, 'Check for Updates…')
}

test('a newer version shows as a pill, and as a notice on a new tab that opens its notes', async () => {
  await pillSays(browser, 'Corvella 99.0.0 is ready to download')
  await browser.until('performance.now() > 5000')
  browser.press('a', 'BackSpace')
  await browser.click('[data-plugin=updateNotifications] > *')
  await showsTabs(browser, '[Notes]')
})

test('"Download" brings the installer through the bar, and no request tells more than it must', async () => {
  feed.asked.length = 0
  await checkNow(release())
  assert.match(
    await boxText(),
    /^Corvella 99\.0\.0 is available: Faster than ever\n\n.* The download is 2 KB\.\nRun/,
  )
  browser.press('Return')
  const path = join(mkdtempSync(join(tmpdir(), 'corvella-update-')), 'setup.deb')
  assert.equal(await answerSaveDialog(browser, path), 'setup.deb')
  await browser.until(`document.querySelector('.download-item.completed')`)
  assert.equal(readFileSync(path, 'utf8'), INSTALLER)
  await showsTabs(browser, '[Notes]')
  const asked = feed.asked.filter(({ url }) => url.pathname !== '/favicon.ico')
  assert.deepEqual([...asked[0]!.url.searchParams.keys()], ['current', 'platform', 'arch', 'channel'])
  assert.deepEqual(
    asked.map(({ headers }) => headers.cookie),
    [undefined, undefined, undefined],
  )
})

test('an installer is not followed to an unsafe address', async () => {
  await checkNow(release({ download: { url: `/moved?to=${feed.unsafeAddress}/unsafe.deb` } }))
  await boxText()
  browser.press('Return')
  await browser.until(`document.querySelector('.message-box.warning')`)
  assert.match(await dismissBox(), /^Couldn't download the update: .* not allowed\.$/)
  assert.ok(!feed.asked.some(({ url }) => url.pathname === '/unsafe.deb'))
})

test('a failing, garbled or silent feed says so, and the known update stays', async () => {
  const cases: [typeof feed.answer, RegExp][] = [
    [{ status: 500, body: '' }, /The update server answered 500\./],
    [{ body: '<html>' }, /JSON/],
    [release({ version: '99.1' }), /no valid version/],
    [
      { status: 302, headers: { Location: feed.unsafeAddress, 'Cache-Control': 'no-store' }, body: '' },
      /not allowed/,
    ],
    [{}, /The Corvella download site did not answer in time\./],
  ]
  for (const [answer, sentence] of cases) {
    await checkNow(answer)
    const text = await dismissBox()
    assert.match(text, /^Couldn't check for updates/)
    assert.match(text, sentence)
  }
  await pillSays(browser, 'Corvella 99.0.0 is ready to download')
})

test('every window follows what the feed says now', async () => {
  await checkNow(release({ critical: true }))
  assert.match(await dismissBox(), /^Important security update: /)
  await browser.evaluate('globalThis.isFirst = true')
  browser.press('ctrl+shift+n')
  const second = await browser.findWindow('!globalThis.isFirst')
  await pillSays(second, 'Security update: Corvella 99.0.0 is ready to download')
  feed.answer = { body: '{}' }
  await second.evaluate(`void corvellaWindow.endpoint.invoke('updates:checkNow')`)
  await second.until(`document.querySelector('.message-box h2')?.textContent === 'Corvella is up to date'`)
  for (const window of [browser, second]) await pillSays(window, null)
})
