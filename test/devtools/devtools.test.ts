import assert from 'node:assert/strict'
import { exec } from 'node:child_process'
import { after, before, test } from 'node:test'
import { promisify } from 'node:util'
import type { Client } from '@modelcontextprotocol/sdk/client/index.js'
import sharp from 'sharp'
import { answerApproval, type BrowserWithBridge, callTool, startWithBridge } from '../support/bridge.ts'
import type { TabPage } from '../support/browser.ts'
import { pasted } from '../support/clipboard.ts'
import { menuItems } from '../support/menu.ts'
import { idOf } from '../support/modelPlan.ts'
import { openTab, typeAddress, visit } from '../support/tabs.ts'
import { becomes, keepTrying } from '../support/wait.ts'
import { closeDialog, pressButton, says, takeScreenshot } from '../tools/dialog.ts'
import { deviceOf, requestRows, untilDockSays } from './dock.ts'
import { openDevSite, SECRET } from './site.ts'

let site: Awaited<ReturnType<typeof openDevSite>>
let browser: BrowserWithBridge
let client: Client

before(async () => {
  site = await openDevSite()
  browser = await startWithBridge()
  client = await browser.connect()
  const first = callTool(client, 'get_network_log', { limit: 0 })
  await answerApproval(browser, 'Allow')
  assert.equal(await first, 'Failed: limit must be 1 to 500.')
})

after(async () => {
  await browser.close()
  site.close()
})

const rows = () => requestRows(browser)
const dockSays = (text: string) => untilDockSays(browser, text)
const heightOf = (page: TabPage) => page.evaluate<number>('innerHeight')

test("a new tab's first load is logged from its document on, and nothing stays open", async () => {
  await typeAddress(browser, `${site.address}/first`)
  const page = await browser.findPage('/busy')
  await page.until('document.hasFocus()')
  const height = await heightOf(page)
  browser.press('ctrl+shift+u')
  await becomes(() => heightOf(page), height - 280)
  await becomes(
    async () =>
      (await rows())
        .map((row, at) => (at < 3 ? `${at} ${row}` : row.replace(/ \S+ \S+ worker/, ' worker')))
        .sort(),
    [
      '0 GET 302 document first',
      '1 GET 302 document second',
      '2 GET 200 document busy',
      'GET 101 websocket socket',
      'GET 200 document frame',
      'GET 200 image kept.svg',
      'GET 404 fetch missing;jsessionid=REDACTED',
      'GET ERR fetch refused',
      'GET worker.js',
      'POST 200 fetch order?a[b]=1&token=REDACTED',
    ],
  )
  await dockSays('10 requests, 2 failed')

  await browser.evaluate(`document.querySelector('.corv-dev-handle').focus()`)
  browser.press('Up')
  await becomes(() => heightOf(page), height - 300)
  browser.press('Escape')
  await becomes(() => heightOf(page), height)
  await page.until('document.hasFocus()')
  browser.press('ctrl+shift+u')
  await becomes(() => heightOf(page), height - 300)
})

test('a request that is found by the filter is copied as a command that curl runs', async () => {
  await browser.click('#corv-dev-dock [type=search]')
  browser.type('ORDER')
  await dockSays('1 request of 10')
  await browser.click('#corv-dev-dock tbody tr')
  await browser.click('.corv-dev-details .button')
  await dockSays('Copied')
  const command = pasted('UTF8_STRING')
  await promisify(exec)(`${command} --noproxy '*'`, { timeout: 30_000 })
  assert.equal(site.asked.at(-1), 'POST /order?a[b]=1&token=REDACTED')
  await browser.click('#corv-dev-dock [type=search]')
  browser.press('ctrl+a', 'BackSpace')
})

test('the audit finds one fault of each kind, shows its element and tells no secret', async () => {
  const page = await visit(browser, `${site.address}/faulty`)
  const report = await callTool(client, 'audit_page')
  assert.match(report, /^Page audit: 7 section\(s\) failing, 1 with warnings, 1 passing\./)
  for (const line of [
    `FAIL Image without an alt attribute  | ${site.address}/kept.svg?sig=REDACTED  @ #plain`,
    'WARN Image is 800 px wide but shown at 100 px',
    'FAIL Link without an accessible name (no text, aria-label, title or alt)  | /reset?token=REDACTED  @ #empty',
    'FAIL Form field without a label  | q  @ body > input:nth-of-type(1)',
    'WARN Heading level skipped: h2 then h4  | Four  @ #skip',
    '[WARN] Text contrast (1)',
    'WARN Low contrast 4.48:1 (needs 4.5:1) for 16px text, rgb(119, 119, 119) on rgb(255, 255, 255)  | Pale  @ #pale',
    'FAIL Uncaught Error: at http://[::1]/?a[0]=1&code=REDACTED',
    `FAIL GET 404 fetch  | ${site.address}/missing`,
  ])
    assert.ok(report.includes(line), `${line}\n\n${report}`)
  assert.doesNotMatch(report + (await callTool(client, 'get_network_log')), new RegExp(SECRET))

  await browser.click('#corv-dev-tab-audit')
  await browser.click('#corv-dev-panel-audit .primary')
  await dockSays('7 failing')
  await page.evaluate(`void new Promise(function look(resolve) {
    if (getComputedStyle(plain).outlineWidth === '3px' && getComputedStyle(plain).outlineStyle === 'solid') globalThis.wasOutlined = true
    else requestAnimationFrame(look)
  })`)
  await browser.click('.corv-dev-finding button')
  await page.until(`globalThis.wasOutlined && getComputedStyle(plain).outlineStyle === 'none'`)

  await visit(browser, `${site.address}/clean`)
  assert.match(
    await callTool(client, 'audit_page'),
    /^Page audit: 0 section\(s\) failing, 0 with warnings, 9 passing/,
  )
})

test('as a phone the page measures like one, and both the user and a tool hit what they see', async () => {
  const page = await browser.findPage('/clean')
  const device = () => deviceOf(page)
  const plain = await device()
  browser.press('ctrl+shift+l')
  await becomes(device, '390,844,3,5')
  await callTool(client, 'click', { id: idOf(await callTool(client, 'read_page'), 'go') })
  await page.until(`document.title === 'Pressed 1'`)
  await browser.evaluate(`document.body.append(Object.assign(document.createElement('i'), { id: 'mark' }))`)
  /** The device's page stands in a frame of 8 pixels. */
  const moveMark = (x: number, y: number) =>
    browser.evaluate(`{
      const { left, top, width, height } = document.querySelector('.corv-resp-frame').getBoundingClientRect()
      const place = { left: left + 8 + (width - 16) * ${x}, top: top + 8 + (height - 16) * ${y} }
      mark.style = \`position:fixed;left:\${place.left}px;top:\${place.top}px\`
    }`)
  await moveMark(352 / 390, 788 / 844)
  await browser.click('#mark')
  await page.until(`document.title === 'Pressed 2'`)

  await page.evaluate(
    `document.querySelector('button').style.cssText += 'background:lime;color:lime;border:0'`,
  )
  for (const mode of ['Visible area', 'Full page']) {
    await takeScreenshot(browser, mode)
    await pressButton(browser, 'Copy')
    await says(browser, 'Copied to the clipboard.')
    const picture = sharp(pasted('image/png'))
    const { width, height } = await picture.metadata()
    const pixel = await picture
      .extract({ left: 3 * 352, top: 3 * 788, width: 1, height: 1 })
      .removeAlpha()
      .raw()
      .toBuffer()
    assert.deepEqual([width, height, ...pixel], [3 * 390, 3 * 844, 0, 255, 0], mode)
    await closeDialog(browser)
  }

  await browser.click('.corv-resp-bar .icon-button')
  await becomes(device, '844,390,3,5')
  assert.match(
    await callTool(client, 'set_viewport', { preset: 'laptop' }),
    /^Viewport now 1366 x 768 \(laptop\), page innerWidth 1366 x innerHeight 768\. Shown at \d\d% in the window/,
  )
  await moveMark(0.7, 0.3)
  await browser.click('#mark', 3)
  await menuItems(browser)
  const distance = `(() => {
    const [menu, pointer] = ['.menu', '#mark'].map(each => document.querySelector(each).getBoundingClientRect())
    return Math.round(Math.hypot(menu.left - pointer.left, menu.top - pointer.top))
  })()`
  assert.ok((await browser.evaluate<number>(distance)) <= 1)
  browser.press('Escape')
  await browser.click('.corv-resp-exit')
  await becomes(device, plain)
})

test('a private tab has no log, and no reload is said to help', async () => {
  await openTab(browser, `${site.address}/order`, 'ctrl+shift+p')
  await (await browser.findPage('/order')).until('document.hasFocus()')
  const log = await callTool(client, 'get_network_log')
  assert.match(log, /^Nothing captured yet, 0 request.*\nPrivate tabs are not captured\.\n/)
  assert.doesNotMatch(log, /Reload/)
  await browser.click('#corv-dev-tab-network')
  await dockSays('Private tabs are not captured.')
  browser.press('ctrl+w')
  await (await browser.findPage('/clean')).until('document.hasFocus()')
})

test('the log goes on when the engine has been started anew', async () => {
  await browser.kill('engine')
  await keepTrying('a second load of the page', async () => {
    const log = await callTool(client, 'get_network_log', { url_contains: '/clean', type: 'document' })
    return log.includes('2 match')
  })
})
