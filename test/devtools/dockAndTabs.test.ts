import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { type AuditReport, type AuditSection, DEV_PAGE_SCRIPT } from '../../messages/devtools.ts'
import { type Browser, startBrowser, xdotool } from '../support/browser.ts'
import { choose } from '../support/menu.ts'
import { editAddress, hasKeyboard, moveToNewWindow, openTab, showsTabs, visit } from '../support/tabs.ts'
import { becomes, keepTrying } from '../support/wait.ts'
import { DOCK, deviceOf, requestRows, untilDockSays } from './dock.ts'
import { openDevSite, SECRET } from './site.ts'

const PHONE = '390,844,3,5'
const IS_FRAMED = `document.querySelector('.corv-resp-frame').checkVisibility()`

let site: Awaited<ReturnType<typeof openDevSite>>
let browser: Browser

before(async () => {
  site = await openDevSite()
  browser = await startBrowser({ settings: { devPanelHeight: 240, darkMode: 1 } })
})

after(async () => {
  await browser?.close()
  site?.close()
})

const dockSays = (text: string) => untilDockSays(browser, text)
const rows = () => requestRows(browser)
const focusIsOn = (selector: string) => browser.until(`document.activeElement.matches('${selector}')`)
/** Asked anew each time: the tab may get another page meanwhile. */
const measures = (addressEnd: string, isRight: (device: string) => boolean) =>
  keepTrying(`the device of ${addressEnd}`, async () =>
    isRight(await deviceOf(await browser.findPage(addressEnd))),
  )

async function chooseType(step: 'Up' | 'Down'): Promise<void> {
  browser.press('space')
  await focusIsOn('option')
  browser.press(step, 'Return')
  await focusIsOn('select')
}

const audit = () =>
  browser.evaluate<AuditReport>(`corvellaWindow.endpoint.invoke('devtools:audit', {
    tabId: document.querySelector('.tab-item.active').dataset.tab,
  })`)

test('the keyboard alone preserves, switches off and clears the log, in a dock of the stored height', async () => {
  const page = await visit(browser, `${site.address}/away`)
  const height = await page.evaluate<number>('innerHeight')
  browser.press('ctrl+shift+u')
  await page.until(`innerHeight === ${height - 240}`)
  await focusIsOn('#corv-dev-tab-network')
  browser.press('Tab', 'Tab', 'Tab')
  await chooseType('Down')
  await becomes(rows, ['GET 200 document away'])
  browser.press('Tab', 'Tab', 'space')
  await page.evaluate(`location.search = 'again'`)
  await becomes(rows, ['GET 200 document away', 'GET 200 document away?again'])
  browser.press('shift+Tab', 'shift+Tab')
  await chooseType('Up')
  await dockSays('(cache)')
  browser.press('Tab', 'Tab', 'Tab', 'space')
  await dockSays('Capture is off. Turn on Capture and reload the page to record requests.')
  browser.press('space')
  await dockSays('(after the page loaded): reload for a full log.')
  browser.press('Tab', 'Return')
  await becomes(rows, [])
  await page.evaluate('location.reload()')
  await dockSays('away?again')
  await browser.until(`!${DOCK}.innerText.includes('reload for a full log')`)
  browser.press('Tab', 'Home', 'Return')
  await dockSays('GET 200 OK')
})

test('a drag of the edge gives the dock a height that is kept', async () => {
  const page = await browser.findPage('/away?again')
  const height = await page.evaluate<number>('innerHeight')
  await browser.click('.corv-dev-handle')
  xdotool('mousedown', 1, 'mousemove_relative', '--', 0, -30, 'mousemove_relative', '--', 0, -30)
  await browser.until(`${DOCK}.offsetHeight === 300`)
  xdotool('mouseup', 1)
  await page.until(`innerHeight === ${height - 60}`)
  const stored = () => JSON.parse(readFileSync(join(browser.userDataPath, 'settings.json'), 'utf8'))
  await becomes(() => stored().devPanelHeight, 300)
})

test('axe-core names the elements that the audit names', async () => {
  const page = await visit(browser, `${site.address}/faulty`)
  const { sections } = await audit()
  const ours = (id: string, words: string) =>
    sections
      .find(section => section.id === id)!
      .items.filter(({ message }) => message.startsWith(words))
      .map(({ selector }) => selector)
  const expected = {
    'image-alt': ours('images', 'Image without'),
    'link-name': ours('names', 'Link'),
    'button-name': ours('names', 'Button'),
    'heading-order': ours('headings', 'Heading level'),
    'color-contrast': ours('contrast', 'Low'),
  }
  await page.evaluate(readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8'))
  const theirs = await page.evaluate(`axe.run({ runOnly: ${JSON.stringify(Object.keys(expected))} }).then(
    ({ violations }) => Object.fromEntries(violations.map(({ id, nodes }) => [id, nodes.flatMap(node => node.target)])))`)
  assert.deepEqual(theirs, expected)
})

test('under an https address, what the page loads without it is mixed content', async () => {
  const page = await visit(browser, `${site.address}/busy`)
  await page.evaluate(readFileSync('dist/devtoolsPage.js', 'utf8'))
  const mixed = await page.evaluate<AuditSection>(
    `${DEV_PAGE_SCRIPT}.audit('https://a.example/').sections.at(-1)`,
  )
  assert.deepEqual(
    mixed.items.map(({ message }) => message),
    ['Insecure http: resource on an https page (iframe)'],
  )
})

test('the audit bears a field named like a member of its form, and a page that logs without end', async () => {
  await visit(browser, `${site.address}/noisy`)
  await becomes(async () => (await audit()).sections[6]!.more, 40)
  await visit(browser, `${site.address}/booking`)
  const report = await audit()
  assert.equal(
    report.sections?.[2]?.items[0]?.selector,
    'body > form > input:nth-of-type(2)',
    JSON.stringify(report),
  )
  assert.doesNotMatch(JSON.stringify(report), new RegExp(SECRET))
})

test("a phone stays one on another site and after sleep, its log goes on, and a form's answer stays awake", async () => {
  await (await browser.findPage('/booking')).click('#pay')
  await showsTabs(browser, '[Paid]')
  await openTab(browser, `${site.address}/away?phone`)
  const page = await browser.findPage('/away?phone')
  await page.until(`document.hasFocus() && document.title === 'Away'`)
  browser.press('ctrl+shift+l')
  await becomes(() => deviceOf(page), PHONE)
  await page.evaluate('link.click()')
  await measures('/clean', device => device === PHONE)

  browser.press('ctrl+comma')
  await browser.until(`document.querySelectorAll('.tab-item').length === 3 && !${IS_FRAMED}`)
  await becomes(audit, { error: 'Browser pages (zuli:) cannot be audited.' } as unknown)
  await editAddress(browser)
  await browser.click('#menu-button')
  await choose(browser, 'Tools')
  await choose(browser, 'Put other tabs to sleep')
  await browser.until(
    `/^Put 1 tab to sleep .*shows a form result/.test(document.querySelector('.toast')?.textContent)`,
  )
  await browser.click('.tab-item[title^=Clean]')
  await measures('/clean', device => device === PHONE)
  await browser.until(IS_FRAMED)
  await browser.click('#corv-dev-tab-network')
  await becomes(
    async () => (await rows()).filter(row => row.includes('document')),
    ['GET 200 document away?phone', 'GET 200 document clean', 'GET 200 document clean'],
  )
})

test('the frame keeps to the room that the dock and the agent panel leave', async () => {
  const frame = `document.querySelector('.corv-resp-frame').getBoundingClientRect()`
  const { left, height } = await browser.evaluate<DOMRect>(`${frame}.toJSON()`)
  browser.press('ctrl+shift+u')
  await browser.until(`${frame}.height > ${height}`)
  browser.press('ctrl+shift+u')
  await browser.until(`${frame}.height === ${height}`)
  browser.press('ctrl+shift+a')
  await browser.until(`${frame}.left < ${left}`)
  browser.press('ctrl+shift+a')
  await browser.until(`${frame}.left === ${left}`)
})

test('a size out of range is refused, and preview and split view end each other', async () => {
  await browser.click('#corv-dev-tab-responsive')
  await browser.click('#corv-dev-panel-responsive input')
  browser.press('ctrl+a')
  browser.type('199\n')
  await dockSays('Width and height must be 200 to 4000.')
  const page = await browser.findPage('/clean')
  browser.press('ctrl+shift+g')
  await page.until(`devicePixelRatio === 1`)
  await browser.until(`!${IS_FRAMED}`)
  const shownPages = () =>
    browser.evaluate(
      `[...document.querySelectorAll('controlledframe')].filter(page => page.style.visibility !== 'hidden').length`,
    )
  await becomes(shownPages, 2)
  browser.press('ctrl+shift+l')
  await becomes(() => deviceOf(page), PHONE)
  await becomes(shownPages, 1)
})

test('a phone and its log move to another window, and end with the window that showed the phone', async () => {
  await moveToNewWindow(browser)
  const other = await browser.findWindow(
    `corvellaWindow.start.args['window-id'] !== '1' && document.querySelector('.corv-resp-frame')?.checkVisibility()`,
  )
  await measures('/clean', device => device === PHONE)
  await hasKeyboard(browser, '/clean')
  await other.click('.corv-resp-label')
  await other.until('document.hasFocus()')
  browser.press('ctrl+shift+u')
  await untilDockSays(other, 'request')
  await (await browser.findPage('/clean')).evaluate(`fetch('/order?moved').then(answer => answer.text())`)
  await untilDockSays(other, 'order?moved')
  await other.evaluate(`corvellaWindow.endpoint.send('close')`)
  await becomes(browser.countWindows, 1)

  await editAddress(browser)
  browser.press('ctrl+shift+e')
  await browser.until(`document.querySelector('.task-tab-item')?.checkVisibility()`)
  await browser.evaluate(
    `[...document.querySelectorAll('.task-tab-item')].find(tab => tab.textContent.includes('Clean')).click()`,
  )
  await showsTabs(browser, '[Clean]')
  const width = await browser.evaluate('innerWidth')
  await measures('/clean', device => device.startsWith(`${width},`) && device.endsWith(',1,0'))
  assert.equal(await browser.evaluate(IS_FRAMED), false)
})
