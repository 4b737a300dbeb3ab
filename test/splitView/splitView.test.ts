import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import { type Browser, startBrowser } from '../support/browser.ts'
import { openSite, openSlowSite, type Site } from '../support/site.ts'
import { editAddress, openTab, SAYS_LATE } from '../support/tabs.ts'

interface Pane {
  page: string
  left: number
  width: number
}

let site: Site
let browser: Browser

const tab = (title: string) => `.tab-item[title^="${title}"]`
const divider = '#corv-split-divider'

async function open(name: string): Promise<void> {
  await openTab(browser, `${site.address}/${name}`)
  await browser.until(`document.querySelector('${tab(name)}.active')`)
}

/** The pages on screen, from left to right. */
const SHOWN = `[...document.querySelectorAll('controlledframe')]
  .filter(page => page.checkVisibility({ visibilityProperty: true }))
  .map(page => ({ page: new URL(page.src).pathname.slice(1), ...page.getBoundingClientRect().toJSON() }))
  .sort((one, other) => one.left - other.left)`

const shown = () => browser.evaluate<Pane[]>(SHOWN)
const showsPages = (...names: string[]) =>
  browser.until(`${SHOWN}.map(({ page }) => page).join() === '${names.join()}'`)
const isSelected = (name: string) => browser.until(`document.querySelector('${tab(name)}.active')`)

before(async () => {
  site = await openSite({})
  browser = await startBrowser()
  for (const name of ['other', 'left', 'right']) await open(name)
  await browser.click(tab('left'))
})

after(async () => {
  await browser?.close()
  site?.close()
})

test('two pages fill the window side by side', async () => {
  browser.press('ctrl+shift+g')
  await showsPages('left', 'right')
  await browser.until(`${SHOWN}[0].width < innerWidth / 2`)
  const [left, right] = await shown()
  assert.deepEqual([left!.left, left!.width + right!.width + 8], [0, await browser.evaluate('innerWidth')])
  assert.equal(right!.left, left!.width + 8)
})

test('a click in a page selects its tab, and the pages keep their sides', async () => {
  await browser.click('controlledframe[src$="/right"]')
  await isSelected('right')
  await showsPages('left', 'right')
  await editAddress(browser)
  browser.type('half an address')
  for (const name of ['left', 'right']) {
    await browser.click(`controlledframe[src$="/${name}"]`)
    await isSelected(name)
    await showsPages('left', 'right')
  }
  // The letters that follow are for the page.
  assert.equal(await browser.evaluate(`document.body.classList.contains('is-edit-mode')`), false)
})

test('a busy page that tells late of the keyboard does not call the user back to its pane', async () => {
  const right = await browser.findPage('/right')
  const left = await browser.findPage('/left')
  await left.evaluate(`globalThis.typed = ''; onkeydown = ({ key }) => (typed += key); 0`)
  await right.evaluate(`setTimeout(() => { for (const end = Date.now() + 1500; Date.now() < end; ); }); 0`)
  await browser.click(tab('right'))
  await isSelected('right')
  await browser.click(tab('left'))
  await left.until('document.hasFocus()')
  await right.evaluate('0')
  browser.type('typed on')
  await left.until(`typed === 'typed on'`)
})

test("the other pane's question is shown and answered there, and the user types on where they were", async () => {
  const right = await browser.findPage('/right')
  const left = await browser.findPage('/left')
  await browser.click('controlledframe[src$="/left"]')
  await left.evaluate(`globalThis.typed = ''; onkeydown = ({ key }) => (typed += key); 0`)
  await right.evaluate(`setTimeout(() => { globalThis.answer = confirm('Sure?') })`)
  await browser.until(`document.querySelector('.page-dialog')?.getBoundingClientRect().left > innerWidth / 2`)
  await browser.click('.page-dialog .primary')
  await right.until('globalThis.answer')
  await left.until('document.hasFocus()')
  browser.type('on')
  await left.until(`typed === 'on'`)
  await isSelected('left')
})

test("what the user types goes to the other pane's question once they have clicked there", async () => {
  const right = await browser.findPage('/right')
  await browser.click('controlledframe[src$="/left"]')
  await isSelected('left')
  await right.evaluate(`setTimeout(() => { globalThis.answer = prompt('Name?') })`)
  await browser.click('.page-dialog input')
  browser.type('Ann')
  await browser.until(`document.querySelector('.page-dialog input').value === 'Ann'`)
  browser.press('Return')
  await right.until(`answer === 'Ann'`)
  await isSelected('left')
})

test('after the menu of either pane the user types on there', async () => {
  for (const name of ['left', 'right']) {
    const page = await browser.findPage(`/${name}`)
    await browser.click(`controlledframe[src$="/${name}"]`)
    await isSelected(name)
    await page.evaluate(`globalThis.typed = ''; onkeydown = ({ key }) => (typed += key)`)
    await browser.click(`controlledframe[src$="/${name}"]`, 3)
    await browser.until(`document.querySelector('.menu')`)
    browser.press('Escape')
    await browser.until(`!document.querySelector('.menu')`)
    await page.until('document.hasFocus()')
    browser.type('abc')
    await page.until(`typed === 'abc'`)
    await isSelected(name)
  }
  await browser.click('controlledframe[src$="/left"]')
})

test('a page gets no keys by pretending to have the keyboard', async () => {
  const left = await browser.findPage('/left')
  const right = await browser.findPage('/right')
  await browser.click('controlledframe[src$="/left"]')
  await left.until('document.hasFocus()')
  await right.evaluate(`globalThis.typed = ''; onkeydown = ({ key }) => (typed += key)
    dispatchEvent(new Event('focus'))`)
  await left.evaluate(`typed = ''`)
  browser.type('all of this is mine')
  await left.until(`typed === 'all of this is mine'`)
  assert.equal(await right.evaluate('typed'), '')
})

test('what a page opens while the user is in the other pane stays behind', async () => {
  const left = await browser.findPage('/left')
  const right = await browser.findPage('/right')
  await left.until('document.hasFocus()')
  await right.evaluate(`void open('unasked')`)
  await browser.until(`document.querySelector('${tab('unasked')}')`)
  await isSelected('left')
  await left.until('document.hasFocus()')
  await browser.click(tab('unasked'), 2)
  await browser.until(`!document.querySelector('${tab('unasked')}')`)
})

test('a page whose first words come late leaves the keyboard to the other pane', async () => {
  const slow = await openSlowSite(true)
  const left = await browser.findPage('/left')
  const right = await browser.findPage('/right')
  try {
    await left.evaluate(`location = 'http://${slow.address}/'`)
    await browser.until('document.hasFocus() && document.activeElement === document.body')
    await browser.click('controlledframe[src$="/right"]')
    await right.until('document.hasFocus()')
    slow.answer()
    await (await browser.findPage(`${slow.address}/`)).until('field')
    await right.evaluate(`typed = ''`)
    browser.type('mine')
    await right.until(`typed === 'mine'`)
  } finally {
    slow.close()
  }
  await browser.click(tab('slow'))
  browser.press('alt+Left')
  await showsPages('left', 'right')
})

test('the pair gives way to the preview of a device, and comes back after it', async () => {
  await showsPages('left', 'right')
  browser.press('ctrl+shift+l')
  await browser.until(`${SHOWN}.length === 1`)
  browser.press('ctrl+shift+l')
  await showsPages('left', 'right')
})

test('another tab hides the pair, and each of the two brings it back', async () => {
  await browser.click(tab('other'))
  await showsPages('other')
  await browser.until(
    `${SHOWN}[0].width === innerWidth && !document.querySelector('${divider}').checkVisibility()`,
  )
  await browser.click(tab('right'))
  await showsPages('left', 'right')
})

test('the button between the titles swaps the pages', async () => {
  for (const pages of [
    ['right', 'left'],
    ['left', 'right'],
  ]) {
    await browser.click('.corv-split-button[title="Swap panes"]')
    await showsPages(...pages)
  }
})

test('the divider resizes both pages, and the next pair begins where it was left', async () => {
  await browser.drag(divider, 'controlledframe[src$="/left"]')
  await showsPages('left', 'right')
  await browser.until(`Math.abs(${SHOWN}[0].width / innerWidth - 0.25) < 0.01`)
  await browser.click('.corv-split-button[title^="Close"]')
  await showsPages('right')
  browser.press('ctrl+shift+g')
  await showsPages('right', 'other')
  await browser.until(`Math.abs(${SHOWN}[0].width / innerWidth - 0.25) < 0.01`)
})

test('the pair is there again when the user keeps the tab, or both tabs, that they were closing', async () => {
  const isAsked = `document.querySelector('dialog[open]')?.innerText.includes('Close this tab?')`
  const right = await browser.findPage('/right')
  const other = await browser.findPage('/other')
  for (const page of ['other', 'right']) {
    await browser.click(`controlledframe[src$="/${page}"]`)
    await isSelected(page)
  }
  await right.evaluate('void (onbeforeunload = event => event.preventDefault())')
  browser.press('ctrl+w')
  await browser.until(isAsked)
  await showsPages('right', 'other')
  await other.evaluate('void (onfocus = () => { hadKeyboard = true }, hadKeyboard = false)')
  browser.press('Escape')
  await browser.until(`!${isAsked}`)
  await showsPages('right', 'other')
  await isSelected('right')
  await right.until('document.hasFocus()')
  // A page that gets it even for a moment becomes the selected one.
  assert.equal(await other.evaluate('hadKeyboard'), false)

  for (const page of [right, other]) await page.evaluate(SAYS_LATE)
  await browser.click(tab('left'), 2)
  await right.until('document.hasFocus()')
  for (const name of ['right', 'other']) {
    await isSelected(name)
    browser.press('ctrl+w')
  }
  const isAskedAbout = (name: string) =>
    `${isAsked} && document.querySelector('dialog[open]').innerText.includes('"${name}"')`
  await browser.until(isAsked)
  const isOtherFirst = await browser.evaluate(isAskedAbout('other'))
  for (const name of isOtherFirst ? ['other', 'right'] : ['right', 'other']) {
    await browser.until(isAskedAbout(name))
    browser.press('Escape')
  }
  await browser.until(`!${isAsked}`)
  await showsPages('right', 'other')
  for (const page of [right, other]) await page.evaluate('void (onbeforeunload = null)')
})

test('closing one of the two tabs leaves the other the whole width', async () => {
  await browser.click(tab('other'), 2)
  await showsPages('right')
  await browser.until(`${SHOWN}[0].width === innerWidth && !document.querySelector('.corv-split-badge')`)

  for (const name of ['new', 'last']) await open(name)
  browser.press('ctrl+shift+g')
  await showsPages('last', 'new')
  await browser.click(tab('new'))
  await isSelected('new')
  browser.press('ctrl+w')
  await showsPages('last')
})
