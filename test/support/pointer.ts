import { type ChildProcess, execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import type { Socket } from 'node:net'
import { setTimeout as sleep } from 'node:timers/promises'
import { isDeepStrictEqual } from 'node:util'
import { keepTrying } from './wait.ts'

export interface Point {
  x: number
  y: number
}

interface Page {
  evaluate<Value>(expression: string): Promise<Value>
}

const POINTER_LIMIT = 5000

const FELT = `globalThis[Symbol.for('pointer')]`

/** Pages are told of a movement with their next frame: one to the place before can still be on its way. */
const NEAR = 4

const isNear = (origin: 'client' | 'screen', { x, y }: Point) =>
  `Math.hypot(event.${origin}X - ${x}, event.${origin}Y - ${y}) <= ${NEAR}`

/** Until then the engine drops clicks, though the page has felt the pointer. One that shows nothing never is. */
const IS_PAINTED = `performance.getEntriesByType('paint').length > 0`

const next = (type: string, isWanted = 'true') => `new Promise(resolve => {
  addEventListener('${type}', function listen(event) {
    if (!(${isWanted})) return
    removeEventListener('${type}', listen, true)
    resolve(true)
  }, true)
})`

/**
 * A frame keeps the pointer's events to itself: there it has to do that the page has drawn what it shows. A page that
 * may run no scripts hears of no event.
 */
const hasFeltPointer = ({ x, y }: Point) => `new Promise(resolve => {
  const target = document.elementFromPoint(${x}, ${y})
  let runsScripts = false
  addEventListener('probe', () => { runsScripts = true }, { once: true })
  dispatchEvent(new Event('probe'))
  if (!runsScripts) resolve(target?.matches(':hover'))
  else if (target?.matches('iframe, controlledframe')) requestAnimationFrame(() => requestAnimationFrame(() => resolve(true)))
  else resolve(${FELT})
})`

/** A hand gets from the mouse to the keyboard in no less. */
const HAND_TIME = 100

let clickedAt = 0

export function xdotool(...args: (string | number)[]): string {
  const rest = /^(key|type)/.test(String(args[0])) ? clickedAt + HAND_TIME - Date.now() : 0
  const words = rest > 0 ? ['sleep', rest / 1000, ...args] : args
  return execFileSync('xdotool', words.map(String), { encoding: 'utf8', timeout: 60_000 })
}

/** Clicks where the pointer is. By itself xdotool would wait for a next click, also where the mouse goes on at once. */
export function clickMouse(button: number): void {
  xdotool('click', '--delay', 0, button)
  clickedAt = Date.now()
}

let mover: ChildProcess | undefined

function startMover(): ChildProcess {
  const child = spawn('xdotool', ['-'], { stdio: ['pipe', 'pipe', 'inherit'] })
  for (const handle of [child, child.stdin as Socket, child.stdout as Socket]) handle.unref()
  return child
}

/** One xdotool stays for this: it takes longer to start than a page to feel the pointer. */
async function movePointer({ x, y }: Point): Promise<void> {
  mover ??= startMover()
  // A pointer that is there already would make no event.
  mover.stdin!.write(`mousemove ${x + 1} ${y} mousemove ${x} ${y} getmouselocation\n`)
  await once(mover.stdout!, 'data')
}

/** Waits for an element, and gives its middle in its page. */
export async function middleOfElement({ evaluate }: Page, selector: string): Promise<Point> {
  return keepTrying(`${selector} is in sight`, () =>
    evaluate<Point | undefined>(`(() => {
      const element = document.querySelector(${JSON.stringify(selector)})
      if (!element?.checkVisibility()) return
      const { left, top, width, height } = element.getBoundingClientRect()
      return { x: left + width / 2, y: top + height / 2 }
    })()`),
  )
}

/**
 * Moves the pointer to an element, until its page has felt it there. The engine aims the mouse by what it drew last,
 * so a click right after a change goes to what lay there before.
 */
export async function pointAt(
  page: Page,
  selector: string,
  toScreen: (point: Point) => Promise<Point>,
): Promise<Point> {
  let place!: Point
  const isFelt = async (point: Point) => {
    const { x, y } = await toScreen(point)
    place = { x: Math.round(x), y: Math.round(y) }
    await page.evaluate(`${FELT} = ${next('pointermove', isNear('client', point))}; 0`)
    await movePointer(place)
    return Promise.race([page.evaluate<boolean>(hasFeltPointer(point)), sleep(250, false)])
  }
  // A drag region and a window behind another never feel it, and take a click all the same.
  for (const started = Date.now(); ; ) {
    const point = await middleOfElement(page, selector)
    // A page is also told of the first movement that goes to a frame in it, and clicks follow that one.
    const isOurs = (await isFelt(point)) && (await isFelt(point)) && (await page.evaluate(IS_PAINTED))
    const isThere = isOurs && isDeepStrictEqual(await middleOfElement(page, selector), point)
    if (isThere || Date.now() - started > POINTER_LIMIT) return place
  }
}

/**
 * Moves the pointer to a place of the screen, until the frame there has felt it. A frame from another site is aimed at
 * only a moment after the page around it has drawn it, and until then the page takes its clicks.
 */
export async function movePointerInto(
  evaluateInFrame: (expression: string) => Promise<unknown>,
  place: Point,
): Promise<void> {
  await keepTrying('the frame feels the pointer', async () => {
    await movePointer(place)
    // No listener would hear it where the page may run no scripts.
    return evaluateInFrame(`document.documentElement.matches(':hover')`)
  })
}

/** Lists look under the pointer by a timer, and not while their items slide. */
const LISTS_HAVE_SETTLED = `(async () => {
  for (let calm = 0; calm < 3; ) {
    await new Promise(resolve => setTimeout(() => requestAnimationFrame(resolve), 100))
    calm = document.getAnimations().some(animation => animation instanceof CSSTransition) ? 0 : calm + 1
  }
})()`

/**
 * While the system drags what a page has offered, the page feels no pointer. It is told again and again where the drag
 * is, also when that has not moved.
 */
const listenForDrag = (place: Point) =>
  `${FELT} = Promise.race([${next('pointermove')}, ${next('dragover', isNear('screen', place))}]); 0`

/** Drags from where the pointer is, at the page's pace: a busy one would be let go of halfway. */
export async function dragBetween(page: Page, start: Point, end: Point, steps = 20): Promise<void> {
  const moveTo = async (place: Point, limit: number) => {
    await page.evaluate(listenForDrag(place))
    xdotool('mousemove', place.x, place.y)
    // Over a frame or a drag region the page feels nothing.
    await Promise.race([page.evaluate(FELT), sleep(limit, false, { ref: false })])
  }
  const placeAfter = (step: number): Point => ({
    x: Math.round(start.x + ((end.x - start.x) * step) / steps),
    y: Math.round(start.y + ((end.y - start.y) * step) / steps),
  })
  xdotool('mousedown', 1)
  try {
    for (let step = 1; step < steps; step++) await moveTo(placeAfter(step), 250)
    const last = placeAfter(steps)
    await moveTo(last, POINTER_LIMIT)
    // The engine lets a drop in by what the page has answered to the movement before.
    for (const x of [last.x + 1, last.x]) await moveTo({ ...last, x }, 250)
    await page.evaluate(LISTS_HAVE_SETTLED)
  } finally {
    xdotool('mouseup', 1)
  }
}
