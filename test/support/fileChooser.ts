import type { Browser } from './browser.ts'

const CHOOSER = `document.querySelector('.file-chooser')`

/** Answers the dialog for files that is open, or about to open, with a path. */
export async function chooseFile(browser: Browser, path: string): Promise<void> {
  await browser.until(`${CHOOSER}?.contains(document.activeElement)`)
  browser.press('ctrl+l', 'ctrl+a')
  browser.type(path)
  browser.press('Return')
}

/** Waits for a save dialog that has not been answered yet, and gives the name that it suggests. */
export async function nextSaveDialog(browser: Browser): Promise<string> {
  await browser.until(`${CHOOSER}?.contains(document.activeElement) && !${CHOOSER}.dataset.isSeen &&
    document.activeElement.value && document.hasFocus()`)
  return browser.evaluate(`${CHOOSER}.dataset.isSeen = 'yes', document.activeElement.value`)
}

/** Answers the next save dialog with a path, or without one cancels it. Gives the name that it suggested. */
export async function answerSaveDialog(browser: Browser, path?: string): Promise<string> {
  const suggested = await nextSaveDialog(browser)
  if (path === undefined) browser.press('Escape')
  else {
    browser.press('ctrl+a')
    browser.type(path)
    browser.press('Return')
  }
  await browser.until(`!${CHOOSER}?.dataset.isSeen`)
  return suggested
}
