import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import { type Browser, startBrowser, type TabPage } from '../support/browser.ts'
import { choose, menuItems } from '../support/menu.ts'
import { openSite, type Site } from '../support/site.ts'
import { editAddress, hasKeyboard, moveToNewWindow, typeAddress, visit } from '../support/tabs.ts'

let site: Site
let browser: Browser

const tabsAre = (...titles: string[]) =>
  browser.until(
    `[...document.querySelectorAll('.tab-item .title')].map(title => title.textContent).join() === '${titles}'`,
  )

const editorHolds = (text: string) =>
  browser.until(
    `document.activeElement?.id === 'tab-editor-input' && document.activeElement.value === '${text}'`,
  )

async function open(name: string): Promise<TabPage> {
  const page = await visit(browser, `${site.address}/${name}`)
  await tabsAre(name)
  return page
}

before(async () => {
  site = await openSite({
    text: '<p>Some text.</p><textarea>one two</textarea><iframe src="OTHER/field"></iframe>',
    field: '<textarea style="position: fixed; inset: 0"></textarea>',
    next: '',
  })
  browser = await startBrowser({
    settings: { keyMap: { showHistory: ['shift+mod+j', 'f9'], openExtensions: 'f8' } },
  })
})

after(async () => {
  await browser?.close()
  site?.close()
})

test('Ctrl+T opens one tab, wherever the keyboard is', async () => {
  const page = await open('text')
  const places = {
    'the page': () => page.click('p'),
    'a field of the page': () => page.click('textarea'),
    'a frame of another site': () => page.click('iframe'),
    'the address bar': () => browser.click('#omnibox'),
  }
  for (const [place, press] of Object.entries(places)) {
    await press()
    browser.press('ctrl+t')
    await editorHolds('')
    await tabsAre('text', 'New Tab')
    assert.equal(await browser.countWindows(), 1, place)
    browser.press('ctrl+w')
    await tabsAre('text')
  }
})

test('the keys of text editing stay with a field, and act outside of it', async () => {
  await open('text')
  const page = await open('next').then(() => open('text'))
  await page.click('textarea')
  browser.press('ctrl+End', 'ctrl+Left')
  browser.type('and ')
  await page.until(`document.querySelector('textarea').value === 'one and two'`)
  // Many editors write into what is no field.
  await page.evaluate(`{
    const canvas = document.body.appendChild(document.createElement('canvas'))
    Object.assign(canvas, { editContext: new EditContext(), onkeyup: ({ key }) => { document.title = key } }).focus()
  }`)
  browser.press('ctrl+Left', 'End')
  await tabsAre('End')
  await page.evaluate(`document.title = 'text'`)
  await page.click('p')
  browser.press('ctrl+Left')
  await tabsAre('next')
})

test("menu and tooltips show the user's own keys, and the menu can be used without a mouse", async () => {
  assert.equal(
    await browser.evaluate(`document.getElementById('extensions-button').title`),
    'Extensions (F8)',
  )
  browser.press('ctrl+m')
  const items = await menuItems(browser)
  assert.ok(items.includes('New Tab Ctrl+T'))
  assert.ok(items.includes('History Ctrl+Shift+J'), items.join())
  browser.type('hist')
  browser.press('Return')
  await editorHolds('!history ')
  browser.press('Escape', 'F9')
  await editorHolds('!history ')
  browser.press('Escape')
})

test('a menu opened with the mouse edits where the keyboard is, and gives it back', async () => {
  await open('text')
  await editAddress(browser)
  browser.type('some words')
  browser.press('ctrl+a')
  for (const [item, left] of [
    ['Cut', ''],
    ['Paste', 'some words'],
  ]) {
    await browser.click('#menu-button')
    await choose(browser, 'Edit')
    await choose(browser, item!)
    await editorHolds(left!)
  }
  browser.press('Escape')
})

test('who leaves the tasks for an empty tab types its address', async () => {
  browser.press('ctrl+t')
  await editorHolds('')
  browser.press('ctrl+shift+e')
  await browser.until(`document.activeElement?.matches('.task-tab-item')`)
  browser.press('Escape')
  await editorHolds('')
  browser.type('words')
  await editorHolds('words')
  browser.press('Escape')
  browser.press('ctrl+w')
})

test('the About page knows the versions when its address is typed', async () => {
  await typeAddress(browser, 'zuli://about')
  const about = await browser.findPage('/about/index.html')
  await about.until(`/^Corvella\\s\\d.*\\nChromium\\s\\d/.test(document.querySelector('table').innerText)`)
})

test('focus mode keeps to its tab, and says so to whoever wants more', async () => {
  const choosePath = async (...labels: string[]) => {
    await browser.click('#menu-button')
    for (const label of labels) await choose(browser, label)
  }
  const isRefused = async () => {
    await browser.until(`document.querySelector('dialog')?.textContent.includes("You're in Focus Mode.")`)
    browser.press('Escape')
    await browser.until(`!document.querySelector('dialog')`)
  }
  await open('text')
  await choosePath('View', 'Focus Mode')
  await isRefused()
  await choosePath('New Tab')
  await browser.until(`document.activeElement.closest('.message-box')`)
  await browser.click('.message-box h2')
  browser.press('Return')
  await browser.until(`!document.querySelector('dialog')`)
  for (const label of ['New Tab', 'New Task', 'New Window', 'Preferences', 'Profiles...']) {
    await choosePath(label)
    await isRefused()
  }
  await tabsAre('text')
  await choosePath('View', 'Focus Mode')
  await choosePath('Profiles...')
  await browser.until(`document.querySelector('.corv-profile-popover:popover-open')`)
  browser.press('Escape')
})

test('a tab that moved to a new window is not reopened here', async () => {
  await open('next')
  browser.press('ctrl+t')
  await tabsAre('next', 'New Tab')
  await moveToNewWindow(browser, '.tab-item')
  await tabsAre('New Tab')
  // The first keys for a window that is still opening are lost.
  await hasKeyboard(browser, '/next')
  browser.press('ctrl+shift+w')
  await browser.until(`document.hasFocus()`)
  browser.press('ctrl+shift+t', 'ctrl+t')
  await tabsAre('New Tab', 'New Tab')
})
