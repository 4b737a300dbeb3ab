import type { Browser, BrowserWindow } from '../support/browser.ts'

export const texts = ({ evaluate }: BrowserWindow, selector: string): Promise<string[]> =>
  evaluate(`[...document.querySelectorAll(${JSON.stringify(selector)})]
    .filter(each => each.checkVisibility()).map(each => each.textContent)`)

/** Opens the agent's panel on the view whose header button has a title that begins so. */
export async function showView(window: BrowserWindow, title: 'Skills' | 'Page watchers'): Promise<void> {
  const button = `.agent-header button[title^="${title}"]`
  const isThere = (selector: string) => window.evaluate(`Boolean(document.querySelector('${selector}'))`)
  if (!(await isThere('.has-agent-panel'))) await window.click('#agent-button')
  if (!(await isThere(`${button}.active`))) await window.click(button)
  await window.until(
    `document.querySelector('${button}.active') && document.querySelector('.agent-sub-head')`,
  )
}

/** Replaces the text of a field in the interface. */
export async function fillIn(browser: Browser, selector: string, text: string): Promise<void> {
  await browser.until(`document.querySelector('${selector}').scrollIntoView({ block: 'nearest' }) || true`)
  await browser.click(selector)
  await browser.until(`document.activeElement.matches('${selector}') && document.hasFocus()`)
  browser.press('ctrl+a', 'BackSpace')
  browser.type(text)
  await browser.until(`document.activeElement.value === ${JSON.stringify(text)}`)
}

export async function openSecondWindow(browser: Browser): Promise<BrowserWindow> {
  await browser.evaluate('globalThis.isFirst = true')
  browser.press('ctrl+shift+n')
  return browser.findWindow(`!globalThis.isFirst && document.activeElement?.id === 'tab-editor-input'`)
}
