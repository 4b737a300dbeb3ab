import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import { type Browser, startBrowser } from '../support/browser.ts'
import { openProxiedWeb, type ProxiedWeb } from '../support/proxiedWeb.ts'
import { openTab, showsTabs, visit } from '../support/tabs.ts'
import { becomes } from '../support/wait.ts'

let web: ProxiedWeb
let browser: Browser

before(async () => {
  web = await openProxiedWeb({
    'a.example/first': '<title>First</title>First',
    'a.example/framed': '<title>Framed</title><iframe src="/frame"></iframe>',
    'a.example/frame': `<script>close(); top.postMessage('close-window', '*')</script>`,
    'a.example/news': `<script>onmessage = ({ data }) => { found = data }</script>
      <iframe src="http://news.google.com/"></iframe>`,
    'news.google.com/': `<script>
      top.postMessage([typeof chrome.runtime.connect().postMessage, typeof chrome.csi, open], '*')</script>`,
  })
  browser = await startBrowser({ settings: web.settings })
})

after(async () => {
  await browser.close()
  web.close()
})

test("a site's fixes are there before its first script", async () => {
  const page = await visit(browser, 'http://a.example/news')
  await becomes(() => page.evaluate('globalThis.found'), ['function', 'function', null])
  assert.equal(await page.evaluate('chrome.runtime'), undefined)
})

test('a page closes its tab, also one with a history; its frame does not', async () => {
  await visit(browser, 'http://a.example/first')
  await openTab(browser, 'http://a.example/first?again')
  await showsTabs(browser, 'First', '[First]')
  const page = await visit(browser, 'http://a.example/framed')
  // The title travels the same way as the wish to close, and behind it.
  await page.evaluate(`document.title = 'Still here'`)
  await showsTabs(browser, 'First', '[Still here]')
  await page.evaluate('setTimeout(() => close())')
  await showsTabs(browser, '[First]')
})

for (const closer of ['itself', 'its opener']) {
  test(`a tab with unsaved work that a page opened is closed by ${closer} only once the user agrees`, async () => {
    const opener = await visit(browser, 'http://a.example/first')
    await opener.evaluate(`void (globalThis.opened = open('/first?opened'))`)
    const page = await browser.findPage('/first?opened')
    await page.until('document.hasFocus()')
    await page.click('body')
    await page.evaluate('void (onbeforeunload = event => event.preventDefault())')
    for (const button of ['Cancel', 'Close']) {
      await (closer === 'itself' ? page : opener).evaluate(
        `void setTimeout(() => ${closer === 'itself' ? 'close()' : 'opened.close()'})`,
      )
      await browser.until(`document.querySelector('dialog[open]')?.innerText.includes('Close this tab?')`)
      await showsTabs(browser, 'First', '[First]')
      await browser.click(`dialog[open] button:${button === 'Close' ? 'is(.primary)' : 'not(.primary)'}`)
      await browser.until(`!document.querySelector('dialog[open]')`)
    }
    await showsTabs(browser, '[First]')
  })
}

test('a page with unsaved work that closes itself behind another task comes into sight for the question', async () => {
  const page = await visit(browser, 'http://a.example/first')
  await page.click('body')
  await page.evaluate('void (onbeforeunload = event => event.preventDefault())')
  browser.press('ctrl+n')
  await browser.until(`document.activeElement.id === 'tab-editor-input'`)
  await page.evaluate('void setTimeout(() => close())')
  await browser.until(`document.querySelector('dialog[open]')?.innerText.includes('Close this tab?')`)
  await showsTabs(browser, '[First]')
  await browser.click('dialog[open] button:not(.primary)')
  await page.until('document.hasFocus()')
})
