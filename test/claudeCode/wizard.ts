import type { BrowserWindow } from '../support/browser.ts'

export const WIZARD = `document.querySelector('#corv-cc-setup')`

export const shows = (window: BrowserWindow, text: string): Promise<void> =>
  window.until(`${WIZARD}?.textContent.includes(${JSON.stringify(text)})`)

/** One sign for each step: "+" when it is done. */
export const marks = (window: BrowserWindow): Promise<string> =>
  window.evaluate(
    `[...${WIZARD}.querySelectorAll('[data-step]')].map(step => step.matches('.is-done') ? '+' : '-').join('')`,
  )

export async function press(window: BrowserWindow, caption: string): Promise<void> {
  await window.until(`[...${WIZARD}.querySelectorAll('button:enabled')]
    .find(each => each.textContent === ${JSON.stringify(caption)})?.toggleAttribute('data-wanted', true)`)
  await window.click('[data-wanted]')
}
