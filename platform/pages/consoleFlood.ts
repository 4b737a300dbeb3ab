import { setTimeout as sleep } from 'node:timers/promises'
import { swallow } from '../debug.ts'
import type { Session } from '../protocol/session.ts'
import { withinLimit } from '../timeLimit.ts'
import type { LivePage } from './livePage.ts'

const LINES_A_SECOND = 100
const LAG = 250
const ENDLESS = 750
/** How many times slower a page runs at first and while the window is behind; each calm moment eases that. */
const SLOWER = 8
const SLOWEST = 50
const EASING = 0.75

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

const braked = new WeakSet<LivePage>()
/** Where one script has gone on since the flood was noticed. */
const busy = new Set<Session>()

/** A call waits behind the lines that the window has yet to work off. */
const isBehind = ({ guest }: LivePage): Promise<boolean> =>
  withinLimit(
    guest.window.evaluate('0').then(
      () => false,
      () => false,
    ),
    LAG,
    true,
  )

/** A script that logs without ever ending lets no other run, and would bury the window for good. */
async function thinOut(page: LivePage, session: Session): Promise<void> {
  busy.add(session)
  const thinned = session
    .send('Runtime.evaluate', { expression: THIN_OUT })
    .catch(swallow)
    .finally(() => busy.delete(session))
  const isStuck = async (limit: number) => (await withinLimit(thinned, limit, 'stuck')) === 'stuck'
  if ((await isStuck(ENDLESS)) && (await isBehind(page)) && (await isStuck(0))) {
    session.tell('Runtime.terminateExecution')
  }
}

/** For lines that take another way, such as a `console.log` that the page has put aside, or errors of the engine. */
async function slowDown(page: LivePage): Promise<void> {
  const setRate = (rate: number) => {
    for (const session of page.frames.sessions()) session.tell('Emulation.setCPUThrottlingRate', { rate })
  }
  // At once: a later call would itself wait behind the lines.
  for (let rate = SLOWER; rate > 1 && page.guest.session.isOpen; ) {
    setRate(rate)
    const [mustWait] = await Promise.all([isBehind(page), sleep(LAG)])
    rate = mustWait ? SLOWEST : rate * EASING
  }
  setRate(1)
}

/** Thousands of lines without a pause are more than any script writes that comes to an end soon. */
export function endLoggingScripts({ frames }: LivePage): void {
  for (const session of frames.sessions()) if (busy.has(session)) session.tell('Runtime.terminateExecution')
}

/**
 * The engine sends every line of a guest's console through the window's own page, which stands still under a flood of
 * them. It can't be told to stop, so the flood is held back where it is written.
 */
export async function holdBackConsole(page: LivePage): Promise<void> {
  if (braked.has(page)) return
  braked.add(page)
  await Promise.all([...page.frames.sessions().map(session => thinOut(page, session)), slowDown(page)])
  braked.delete(page)
}
