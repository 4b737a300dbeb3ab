import assert from 'node:assert/strict'
import type { Browser, BrowserWindow } from './browser.ts'

/** The titles in the window's tab strip, that of the shown tab in brackets. */
export const tabTitles = ({ evaluate }: BrowserWindow): Promise<string[]> => evaluate(TITLES)

const TITLES = `[...document.querySelectorAll('.tab-item')].map(tab => {
  const title = tab.querySelector('.title').textContent
  return tab.classList.contains('active') ? '[' + title + ']' : title
})`

/** Waits until the window has exactly these tabs. */
export async function showsTabs(window: BrowserWindow, ...expected: string[]): Promise<void> {
  await window.until(`${TITLES}.join('|') === ${JSON.stringify(expected.join('|'))}`).catch(() => {})
  assert.deepEqual(await tabTitles(window), expected)
}

export const IS_EDITING = `document.activeElement?.id === 'tab-editor-input' && document.hasFocus()`

/** Opens an address in a new tab, as with the keyboard; `key` opens the tab. */
export async function openTab(browser: Browser, address: string, key = 'ctrl+t'): Promise<void> {
  browser.press(key)
  await browser.until(`${IS_EDITING} && document.getElementById('tab-editor-input').value === ''`)
  browser.type(address)
  browser.press('Return')
}
