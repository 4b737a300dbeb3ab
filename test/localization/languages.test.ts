import assert from 'node:assert/strict'
import { createServer } from 'node:http'
import { test } from 'node:test'
import { languages } from '../../localization/list.ts'
import { NO_WARNING, startBrowser } from '../support/browser.ts'
import { listen } from '../support/listen.ts'
import { menuItems } from '../support/menu.ts'
import { openSite } from '../support/site.ts'
import { openTab, showsTabs } from '../support/tabs.ts'

const SETTINGS = 'zuli://app/pages/settings/index.html'
const LIST = `[...document.querySelectorAll('select')].find(list => list[0].text === 'Arabic')`
const FETCHED_LANGUAGES = `performance.getEntriesByType('resource').flatMap(({ name }) => name.split('/languages/').slice(1))`

test('the chosen language is that of the window, of internal pages and of requests', async t => {
  const site = createServer((request, response) => {
    response.setHeader('Content-Type', 'text/html')
    response.end(`<title>${request.headers['accept-language']?.split(',')[0]}</title>`)
  })
  const { port, close } = await listen(site)
  t.after(close)
  const browser = await startBrowser({
    settings: { ...NO_WARNING, userSelectedLanguage: 'de' },
    environment: { LC_ALL: 'ar_EG.UTF-8' },
  })
  t.after(() => browser.close())

  browser.type(`http://127.0.0.1:${port}/`)
  browser.press('Return')
  await showsTabs(browser, '[de]')
  await openTab(browser, SETTINGS)
  await showsTabs(browser, 'de', '[Einstellungen | Corvella]')
  const settings = await browser.findPage('settings/index.html')
  await settings.until(`${LIST}?.value === 'Deutsch'`)
  assert.equal(await settings.evaluate(`${LIST}.length`), languages.length)
  assert.deepEqual(await settings.evaluate(FETCHED_LANGUAGES), ['de.js'])

  await browser.click('#menu-button')
  assert((await menuItems(browser)).some(item => item.startsWith('Neuer Tab')))
})

test('without a choice the language of the system applies, with its direction', async t => {
  const browser = await startBrowser({ settings: NO_WARNING, environment: { LC_ALL: 'ar_EG.UTF-8' } })
  t.after(() => browser.close())
  const direction = (selector: string) => `getComputedStyle(document.querySelector('${selector}')).direction`

  browser.type(SETTINGS)
  assert.equal(await browser.evaluate(direction('#tab-editor-input')), 'ltr')
  browser.press('Return')
  const settings = await browser.findPage('settings/index.html')
  await settings.until(`${LIST}?.value === 'Arabic'`)
  assert.equal(await settings.evaluate(`document.querySelector('h1').innerText`), 'الإعدادات')
  assert.equal(await settings.evaluate(direction('h1')), 'rtl')
  assert.equal(await browser.evaluate(direction('.tab-item')), 'rtl')
})

test('a tab can be dragged both ways in a strip that runs from right to left, and goes where its keys say', async t => {
  const site = await openSite({})
  t.after(() => site.close())
  const browser = await startBrowser({ settings: { userSelectedLanguage: 'fa' } })
  t.after(() => browser.close())
  const tab = (title: string) => `.tab-item[title^="${title}"]`

  browser.type(`${site.address}/one`)
  browser.press('Return')
  await showsTabs(browser, '[one]')
  await openTab(browser, `${site.address}/two`)
  await showsTabs(browser, 'one', '[two]')
  await openTab(browser, `${site.address}/three`)
  await showsTabs(browser, 'one', 'two', '[three]')

  await browser.drag(tab('three'), tab('one'))
  await showsTabs(browser, '[three]', 'one', 'two')
  await browser.drag(tab('three'), tab('one'))
  await showsTabs(browser, 'one', '[three]', 'two')
  browser.press('ctrl+alt+shift+Left')
  await showsTabs(browser, 'one', 'two', '[three]')
})
