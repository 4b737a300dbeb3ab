import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import { removeFolder } from '../../main/util/removeFolder.ts'
import { type Browser, startBrowser, xdotool } from '../support/browser.ts'
import { menuItems } from '../support/menu.ts'
import { profileWithTasks } from '../support/session.ts'
import { openSite, type Site } from '../support/site.ts'

const TABS = 60

let site: Site
let browser: Browser
let userDataPath: string

const tab = (index: number) => `.tab-item[data-tab="0-${index}"]`
const isSelected = (index: number) => browser.until(`document.querySelector('${tab(index)}.active')`)

before(async () => {
  site = await openSite({})
  const tabs = Array.from({ length: TABS }, (_, index) => ({
    url: `${site.address}/${index}`,
    selected: index === 0,
  }))
  userDataPath = profileWithTasks([{ tabs }], { startupTabOption: 1 })
  browser = await startBrowser({
    userDataPath,
    isReady: `document.querySelector('.active .title')?.textContent === '0'`,
  })
})

after(async () => {
  await browser?.close()
  site?.close()
  removeFolder(userDataPath)
})

test('six quick presses move six tabs on, though none of them has its page yet', async () => {
  await browser.click(tab(0))
  browser.press(...Array<string>(6).fill('ctrl+Tab'))
  await isSelected(6)
})

test("a click beside a narrow tab's middle selects it", async () => {
  await browser.click(tab(10), 3)
  await menuItems(browser)
  browser.press('Escape')
  await browser.until(`!document.querySelector('.menu')`)
  xdotool('mousemove_relative', 6, 0)
  await browser.until(`document.querySelector('${tab(10)}:hover')`)
  xdotool('click', 1)
  await isSelected(10)
  assert.equal(await browser.evaluate(`document.querySelectorAll('.tab-item').length`), TABS)
})

test('a drag ends when the tab is let go over the page', async () => {
  await browser.findPage('/10')
  await browser.drag(tab(10), '#webviews')
  await browser.until(`!document.querySelector('.tab-drag-gap, .tab-drag-copy, .tab-drag-shield')`)
})

test('a right click on the pill at rest offers to paste', async () => {
  await browser.click('#omnibox', 3)
  assert.ok((await menuItems(browser)).some(item => /^Paste and Go/i.test(item)))
})

test('the other tabs of a crowded strip stay where they are as one after another is closed', async () => {
  browser.press('Escape')
  await browser.until(`!document.querySelector('.menu')`)
  await browser.click(tab(12))
  await isSelected(12)
  const left = (index: number) =>
    browser.evaluate<number>(`document.querySelector('${tab(index)}').getBoundingClientRect().left`)
  const before = await left(8)
  await browser.click(`${tab(12)} .tab-close-button`)
  await browser.until(`!document.querySelector('${tab(12)}')`)
  assert.equal(await left(8), before)
  for (const index of [13, 14]) {
    await browser.until(`document.querySelector('${tab(index)} .tab-close-button:hover')`)
    xdotool('click', 1)
    await browser.until(`!document.querySelector('${tab(index)}')`)
  }
  // Elsewhere than over the strip, which then fills its room again.
  await browser.click('#webviews')
})

test('clicks in one place close one tab after another, and the last ones too', async () => {
  const last = `.tab-item:last-child`
  const count = () => browser.evaluate<number>(`document.querySelectorAll('.tab-item').length`)
  // Their widths depend on their number only while they fill the strip.
  await browser.evaluate(`document.querySelectorAll('.tab-item:nth-child(n + 16)').forEach(tab =>
    tab.dispatchEvent(new MouseEvent('auxclick', { button: 1 })))`)
  await browser.until(`document.querySelectorAll('.tab-item').length === 15`)
  for (const [from, left] of [
    ['.tab-item:nth-child(9)', 10],
    [last, 6],
  ] as const) {
    await browser.click(from)
    await browser.until(`document.querySelector('${from}.active')`)
    await browser.click(`${from} .tab-close-button`)
    while ((await count()) > left) {
      const before = await count()
      await browser.until(`document.querySelector('.tab-close-button:hover')`)
      xdotool('click', 1)
      await browser.until(`document.querySelectorAll('.tab-item').length < ${before}`)
    }
  }
})
