import type { Browser, BrowserWindow } from '../support/browser.ts'

export const IN_COMPOSER = `document.activeElement?.matches('.agent-input') && document.hasFocus()`
export const IS_RUNNING = `document.querySelector('.agent-panel.running')`

/** The entries of the conversation as "role: text"; of an error card only its reason. */
export const entries = ({ evaluate }: BrowserWindow): Promise<string[]> =>
  evaluate(`[...document.querySelectorAll('.agent-msg')].map(entry =>
    entry.classList[1].replace('agent-', '') + ': ' + (entry.querySelector('.agent-error-reason') ?? entry).textContent)`)

/** Clicks the last button of the panel that shows a text. */
export async function clickButton(window: BrowserWindow, text: string): Promise<void> {
  await window.until(`(() => {
    document.querySelector('[data-wanted]')?.removeAttribute('data-wanted')
    const button = [...document.querySelectorAll('.agent-panel button')]
      .findLast(each => each.checkVisibility() && (each.textContent || each.title) === ${JSON.stringify(text)})
    button?.scrollIntoView({ block: 'nearest' })
    return button?.toggleAttribute('data-wanted')
  })()`)
  await window.click('[data-wanted]')
}

export async function sendTask(
  browser: Browser,
  text: string,
  window: BrowserWindow = browser,
): Promise<void> {
  await window.click('.agent-input')
  await window.until(IN_COMPOSER)
  browser.type(text)
  browser.press('Return')
}

/** Does what starts a task, and gives the entries that the task has added by its end. */
export async function watchTask(window: BrowserWindow, start: () => Promise<void>): Promise<string[]> {
  const { length } = await entries(window)
  await window.evaluate(`{
    globalThis.hasEnded = false
    const stop = corvellaWindow.endpoint.on('agent:event', ({ kind, running }) => {
      if (kind !== 'status' || running) return
      stop()
      setTimeout(() => { hasEnded = true })
    })
  }`)
  await start()
  await window.until('hasEnded')
  return (await entries(window)).slice(length + 1)
}

export const runTask = (browser: Browser, text = 'go'): Promise<string[]> =>
  watchTask(browser, () => sendTask(browser, text))
