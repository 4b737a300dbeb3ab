import type { Browser, BrowserWindow } from './browser.ts'
import { becomes } from './wait.ts'

/** The titles in the window's tab strip, that of the shown tab in brackets. */
export const tabTitles = ({ evaluate }: BrowserWindow): Promise<string[]> => evaluate(TITLES)

const TITLES = `[...document.querySelectorAll('.tab-item')].map(tab => {
  const title = tab.querySelector('.title').textContent
  return tab.classList.contains('active') ? '[' + title + ']' : title
})`

/** Waits until the window has exactly these tabs. */
export const showsTabs = (window: BrowserWindow, ...expected: string[]): Promise<void> =>
  becomes(() => tabTitles(window), expected)

const IS_EDITING = `document.activeElement?.id === 'tab-editor-input' && document.hasFocus()`

const SHOWN_TAB = `document.querySelector('.tab-item.active').dataset.tab`

/** Opens an address in a new tab, as with the keyboard; `key` opens the tab. */
export async function openTab(browser: Browser, address: string, key = 'ctrl+t'): Promise<void> {
  const before = await browser.evaluate(SHOWN_TAB)
  browser.press(key)
  await browser.until(`${SHOWN_TAB} !== '${before}' && ${IS_EDITING}`)
  browser.type(address)
  browser.press('Return')
}
