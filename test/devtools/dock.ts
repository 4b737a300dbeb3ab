import type { BrowserWindow } from '../support/browser.ts'

export const DOCK = `document.querySelector('#corv-dev-dock')`

/** Without size and time, but with "open" for a request that has not ended. */
export const requestRows = ({ evaluate }: BrowserWindow): Promise<string[]> =>
  evaluate(`[...${DOCK}.querySelectorAll('tbody tr')].map(({ cells }) => {
    const texts = [...cells].map(cell => cell.textContent)
    return texts.slice(0, 4).join(' ') + (texts[5] === '...' ? ' open' : '')
  })`)

export const untilDockSays = ({ until }: BrowserWindow, text: string): Promise<void> =>
  until(`${DOCK}?.innerText.includes(${JSON.stringify(text)})`)

/** Width, height, pixel ratio and touch points, as the page measures them. */
export const deviceOf = ({ evaluate }: BrowserWindow): Promise<string> =>
  evaluate('[innerWidth, innerHeight, devicePixelRatio, navigator.maxTouchPoints].join()')
