import assert from 'node:assert/strict'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { type Browser, startBrowser } from '../support/browser.ts'
import { visit } from '../support/tabs.ts'
import { becomes } from '../support/wait.ts'
import { AUTOCONSENT, KEEPASSXC, UBLOCK, whenUblockFilters } from './realExtensions.ts'
import { clickInFrame, type Installed, installed, pinnedButton, profileWith, whenLoaded } from './support.ts'
import { openWeb, type Web } from './web.ts'

const [ublock, keepass, autoconsent] = [UBLOCK, KEEPASSXC, AUTOCONSENT].map(installed) as [
  Installed,
  Installed,
  Installed,
]

const BANNER = `<div id="cookiescript_injected" style="position:fixed;bottom:0">We use cookies
  <button id="cookiescript_accept">Accept</button><button id="cookiescript_reject">Reject</button></div>
  <script src="/banner.js"></script>`
const LOGIN =
  '<form><input type="text" name="username"><input type="password" name="password"><button>Sign in</button></form>'
const AD =
  '<div id="ad_banner">Buy!</div><div class="own-nuisance">Mine</div><script src="/adstrack.js"></script>'

const FILES: Record<string, string> = {
  'banner.js': `cookiescript_reject.onclick = () => { window.choice = 'rejected'; cookiescript_injected.remove() }`,
  'adstrack.js': 'window.adRan = true',
  ads: `${AD}<iframe src="OTHER/framed"></iframe>`,
  framed: AD,
  plain: '<p>Text</p>',
  login: LOGIN + BANNER + AD,
  strict: LOGIN + BANNER + AD,
}

let web: Web
let browser: Browser
const userDataPath = profileWith([ublock, keepass, autoconsent], { extensionNetworking: true })

const site = (name: string) => web.at(name, 'shop.localhost')
const isHidden = (selector: string) => `!document.querySelector('${selector}').checkVisibility()`

async function start(): Promise<void> {
  // The browser's own filter is off, so that whatever is blocked is blocked by an extension.
  const settings = {
    extPinned: [ublock.id, keepass.id, autoconsent.id],
    filtering: { blockingLevel: 0 },
    startupTabOption: 1,
  }
  browser = await startBrowser({ userDataPath, settings, isReady: 'document.hasFocus()' })
  await whenLoaded(browser, ublock, keepass, autoconsent)
  await whenUblockFilters(browser)
}

before(async () => {
  web = await openWeb(FILES)
  await start()
})

after(async () => {
  await browser.close()
  web.close()
})

test('uBlock Origin blocks a script, hides an element in the page and in a frame, and counts', async () => {
  const page = await visit(browser, site('ads'))
  await page.until(isHidden('#ad_banner'))
  assert.equal(await page.evaluate('window.adRan'), undefined)
  await (await browser.findFrame('/framed')).until(isHidden('#ad_banner'))
  await becomes(
    () => browser.evaluate(`document.querySelector('${pinnedButton(ublock)} .ext-badge')?.textContent`),
    '2',
  )
})

for (const name of ['login', 'strict']) {
  test(`all three do their work in one page: ${name}`, async () => {
    const page = await visit(browser, site(name))
    await page.until(`window.choice === 'rejected'`)
    await page.until(isHidden('#ad_banner'))
    // The icon lies in a closed shadow tree, at the end of the name's field.
    await page.until(`(() => {
      const { right, top, height } = document.querySelector('input').getBoundingClientRect()
      return document.elementFromPoint(right - height / 2, top + height / 2).localName === 'div'
    })()`)
  })
}

test('its element picker works over the page, and hides what was picked', async () => {
  const page = await visit(browser, web.at('plain', 'pick.localhost'))
  await browser.click(pinnedButton(ublock))
  const popup = await browser.findInExtension('popup-fenix.html')
  await popup.until(`!document.body.classList.contains('loading')`)
  await clickInFrame(browser, popup, '#gotoPick')
  const picker = await browser.findInExtension('epicker-ui.html')
  await page.until(`getComputedStyle(document.querySelector('html > iframe')).visibility === 'visible'`)
  await browser.until(`document.querySelector('.ext-popup') === null`)
  await page.click('p')
  await picker.until(`document.querySelector('.CodeMirror-code').textContent.includes('##')`)
  // It takes no click until the picker has counted what the filter hides.
  await picker.until(`document.querySelector('#create:enabled') !== null`)
  // The click ends the picker's frame, often before that has answered.
  await picker.evaluate(`document.querySelector('#create').click()`).catch(() => {})
  await page.until(`document.querySelector('html > iframe') === null`)
  await page.until(isHidden('p'))
})

test('the power button of its popup frees the site', async () => {
  const page = await visit(browser, web.at('ads', 'free.localhost'))
  await browser.click(pinnedButton(ublock))
  const popup = await browser.findInExtension('popup-fenix.html')
  await popup.until(
    `document.querySelector('#hostname').textContent.includes('free.localhost') && !document.body.classList.contains('loading')`,
  )
  await clickInFrame(browser, popup, '#switch')
  await popup.until(`document.body.classList.contains('off')`)
  await clickInFrame(browser, popup, '#refresh')
  await page.until('window.adRan')
})

test('a filter saved in its dashboard holds after a restart, and the tab comes back', async () => {
  if (!(await browser.evaluate(`document.querySelector('.ext-popup') !== null`)))
    await browser.click(pinnedButton(ublock))
  await clickInFrame(browser, await browser.findInExtension('popup-fenix.html'), 'a[href="dashboard.html"]')
  const dashboard = await browser.findInExtension('dashboard.html')
  await dashboard.until(`document.querySelector('.tabButton.selected') !== null`)
  await clickInFrame(browser, dashboard, '[data-pane="1p-filters.html"]')
  const pane = `document.querySelector('iframe').contentDocument`
  await dashboard.until(`${pane}.querySelector('.CodeMirror').CodeMirror.lineCount() > 1`)
  await clickInFrame(browser, dashboard, 'iframe')
  const isWriting = `document.hasFocus() && ${pane}.hasFocus() && ${pane}.querySelector('.CodeMirror-focused') !== null`
  await dashboard.until(isWriting)
  browser.press('ctrl+t')
  await browser.until(`document.activeElement.id === 'tab-editor-input'`)
  browser.press('ctrl+w')
  await dashboard.until(isWriting)
  browser.type('shop.localhost##.own-nuisance')
  await dashboard.until(`${pane}.querySelector('.CodeMirror').CodeMirror.getValue().includes('nuisance')`)
  await dashboard.evaluate(`${pane}.querySelector('#userFiltersApply').click()`)
  const background = await browser.findInExtension(`${ublock.id}/background.html`)
  await background.until(`µBlock.availableFilterLists['user-filters'].entryUsedCount === 1`)

  await browser.close()
  await start()
  await (await browser.findInExtension('dashboard.html#1p-filters')).until(
    `${pane}.querySelector('.CodeMirror').CodeMirror.getValue().includes('nuisance')`,
  )
  await browser.click('#add-tab-button')
  await browser.until(`document.activeElement.id === 'tab-editor-input'`)
  await (await visit(browser, site('login'))).until(isHidden('.own-nuisance'))
})

test('with extension networking off it blocks no request', async () => {
  await browser.close()
  const file = join(userDataPath, 'extensions.json')
  writeFileSync(
    file,
    JSON.stringify({ ...JSON.parse(readFileSync(file, 'utf8')), extensionNetworking: false }),
  )
  await start()
  await (await visit(browser, site('ads'))).until('window.adRan')
})
