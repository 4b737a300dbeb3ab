import {
  type Browser,
  type BrowserOptions,
  type BrowserWindow,
  startBrowser,
  type TabPage,
  xdotool,
} from './browser.ts'
import { choose } from './menu.ts'
import { becomes, keepTrying } from './wait.ts'

/** The titles in the window's tab strip, that of the shown tab in brackets. */
export const tabTitles = ({ evaluate }: BrowserWindow): Promise<string[]> => evaluate(TITLES)

const TITLES = `[...document.querySelectorAll('.tab-item')].map(tab => {
  const title = tab.querySelector('.title').textContent
  return tab.classList.contains('active') ? '[' + title + ']' : title
})`

/** Waits until the window has exactly these tabs. */
export const showsTabs = (window: BrowserWindow, ...expected: string[]): Promise<void> =>
  becomes(() => tabTitles(window), expected)

export const IS_EDITING = `document.activeElement?.id === 'tab-editor-input' && document.hasFocus()`

const SHOWN_TAB = `document.querySelector('.tab-item.active').dataset.tab`

/** For a field that has the keyboard. No hand is so quick, but addresses are most of what the tests type. */
const quickly = (action: 'key' | 'type', text: string) => xdotool(action, '--delay', 2, '--', text)

/** Keys that follow Ctrl+L at once would still go to the page. */
export async function editAddress(browser: Browser): Promise<void> {
  // Nothing would show when the key has acted, and a late one empties the field.
  if (await browser.evaluate(`${IS_EDITING} && !document.activeElement.value`)) return
  quickly('key', 'ctrl+l')
  await browser.until(IS_EDITING)
}

/** Enters a text in the address bar of the shown tab. */
export async function typeAddress(browser: Browser, text: string): Promise<void> {
  await editAddress(browser)
  quickly('key', 'ctrl+a')
  quickly('type', text)
  quickly('key', 'Return')
}

/** Loads an address in the shown tab, also the one that it has already, and waits until the new page takes keys. */
export async function visit(browser: Browser, address: string): Promise<TabPage> {
  const asked = Date.now()
  await typeAddress(browser, address)
  // Another tab may show the same address.
  const page = await browser.findPage(address, `performance.timeOrigin > ${asked}`)
  await page.until(
    `document.readyState === 'complete' && document.hasFocus() && new Promise(requestAnimationFrame)`,
  )
  return page
}

/** Waits for the page with this address to get the keyboard, which it would else take from what a test opens next. */
export const hasKeyboard = (browser: Browser, addressEnd: string): Promise<boolean> =>
  keepTrying(`${addressEnd} has the keyboard`, async () =>
    (await browser.findPage(addressEnd)).evaluate<boolean>('document.hasFocus()'),
  )

/** Opens an address in a new tab, as with the keyboard; `key` opens the tab. */
export async function openTab(browser: Browser, address: string, key = 'ctrl+t'): Promise<void> {
  const before = await browser.evaluate(SHOWN_TAB)
  browser.press(key)
  await browser.until(`${SHOWN_TAB} !== '${before}' && ${IS_EDITING}`)
  // At a hand's pace: soon after a quicker one, letters that follow a shortcut at once can be lost.
  browser.type(address)
  browser.press('Return')
}

/** Starts the browser with an address, and waits for the page, which has its name for a title. */
export const startOnPage = (address: string, options?: BrowserOptions): Promise<Browser> =>
  startBrowser({
    ...options,
    args: [address],
    isReady: `document.querySelector('.tab-item .title')?.textContent === '${address.split('/').at(-1)}'`,
  })

/** Moves the shown tab, or another one, by its menu. The page may ask first. */
export async function moveToNewWindow(window: BrowserWindow, tab = '.tab-item.active'): Promise<void> {
  await window.click(tab, 3)
  await choose(window, 'Move Tab to New Window')
}

/** Types a text into the page's text area. */
export async function writeText(browser: Browser, page: TabPage, text: string): Promise<void> {
  await page.click('textarea')
  browser.type(text)
  await page.until(`document.querySelector('textarea').value === ${JSON.stringify(text)}`)
}

/** Leaves the first tab alone. */
export async function closeOtherTabs(browser: Browser): Promise<void> {
  for (let count = (await tabTitles(browser)).length; count > 1; count--) {
    await browser.click('.tab-item:last-child', 2)
    await browser.until(`document.querySelectorAll('.tab-item').length < ${count}`)
  }
}

/** Has a page ask before it goes, but so late that the user can close other tabs meanwhile. */
export const SAYS_LATE = `void (onbeforeunload = event => {
  event.preventDefault()
  for (const end = Date.now() + 300; Date.now() < end; );
})`
