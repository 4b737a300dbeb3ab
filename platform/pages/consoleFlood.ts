import type { LivePage } from './livePage.ts'

const LINES_A_SECOND = 100

/** Runs in the page's own world, and gives the console back after the first calm second. */
const THIN_OUT = `(() => {
  const isThinned = Symbol.for('thinned')
  if (console[isThinned]) return
  const own = { ...console }
  console[isThinned] = true
  let count = 0
  for (const name of ['debug', 'error', 'info', 'log', 'warn']) {
    console[name] = (...parts) => { if (++count <= ${LINES_A_SECOND}) own[name](...parts) }
  }
  const timer = setInterval(() => {
    if (count <= ${LINES_A_SECOND}) {
      clearInterval(timer)
      delete Object.assign(console, own)[isThinned]
    }
    count = 0
  }, 1000)
})()`

/**
 * The engine sends every line of a guest's console through the window's own page, which stands still under a flood of
 * them. It can't be told to stop, so most lines of a flood are dropped where they are written.
 */
export function thinOutConsole({ frames }: LivePage): void {
  for (const session of frames.sessions()) session.tell('Runtime.evaluate', { expression: THIN_OUT })
}
