import type { Browser, BrowserWindow } from '../support/browser.ts'

export const PREVIEW = `document.querySelector('#shot-preview')`

/** Clicks the button with this caption in the dialog that is open. */
export async function pressButton(window: BrowserWindow, caption: string): Promise<void> {
  await window.until(`[...document.querySelectorAll('dialog[open] button')].some(button => {
    if (button.textContent !== ${JSON.stringify(caption)}) return false
    button.scrollIntoView({ block: 'nearest' })
    return (button.dataset.caption = button.textContent)
  })`)
  await window.click(`dialog[open] button[data-caption=${JSON.stringify(caption)}]`)
}

export const says = ({ until }: BrowserWindow, text: string): Promise<void> =>
  until(
    `[...document.querySelectorAll('[role=status]')].some(line => line.textContent.includes(${JSON.stringify(text)}))`,
  )

export async function takeScreenshot(browser: Browser, mode: string): Promise<void> {
  browser.press('ctrl+shift+s')
  await pressButton(browser, mode)
  await browser.until(
    `document.querySelector('#shot-preview, .shot-region')?.contains(document.activeElement)`,
  )
}

export async function closeDialog(browser: Browser): Promise<void> {
  browser.press('Escape')
  await browser.until(`!document.querySelector('dialog[open]')`)
}
