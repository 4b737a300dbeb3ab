import type { Browser } from '../../test/support/browser.ts'

/** A script for the window: takes the time from a key press until the frame with these lists' new rows is drawn. */
export const stopwatch = (lists: string): string => `
  globalThis.times = []
  let pressed
  addEventListener('keydown', event => { pressed = event.timeStamp }, true)
  const drawn = new MessageChannel()
  drawn.port1.onmessage = ({ data }) => times.push(performance.now() - data)
  const observer = new MutationObserver(() => {
    const start = pressed
    pressed = undefined
    if (start !== undefined) requestAnimationFrame(() => drawn.port2.postMessage(start))
  })
  for (const rows of document.querySelectorAll(${JSON.stringify(lists)})) observer.observe(rows, { childList: true })`

/** Types a text, and gives the stopwatch's time of each letter. */
export async function timeKeys(browser: Browser, text: string): Promise<number[]> {
  const times: number[] = []
  for (const letter of text) {
    await browser.evaluate('times = []')
    browser.type(letter)
    await browser.until('times.length > 0')
    times.push(await browser.evaluate<number>('times.at(-1)'))
  }
  return times
}
