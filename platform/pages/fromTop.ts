import { setTimeout as sleep } from 'node:timers/promises'
import { swallow } from '../debug.ts'
import type { LivePage } from './livePage.ts'
import { TWO_FRAMES } from './remote/workPeriod.ts'

const SCRIPT_LIMIT = 20_000
const ANIMATION_LIMIT = 1000
const LOAD_LIMIT = 3000
const LOAD_POLL = 20

/**
 * What the page puts in above the user's place, such as a chat's older entries, moves that place. It is known by the
 * first element that begins in sight, and goes with its page: a header that stays where it is does not.
 */
const GO_TO_TOP = `{
  const [left, top] = [scrollX, scrollY]
  const topOf = element => element.getBoundingClientRect().top
  const inSight = Array.from(document.body?.querySelectorAll('*') ?? [], element => [element, topOf(element)])
    .filter(([, place]) => place >= 0 && place < innerHeight)
  scrollTo({ left: 0, top: 0, behavior: 'instant' })
  const [anchor, place] =
    (top > 0 && inSight.find(([element, before]) => Math.abs(topOf(element) - before - top) < 1)) || []
  globalThis.returnToPlace = () =>
    scrollTo({ left, top: anchor?.checkVisibility() ? scrollY + topOf(anchor) - place : top, behavior: 'instant' })
}`

/** Once begun, a load goes on. */
const loadPictures = (height: number) => `
  for (const element of document.querySelectorAll('[loading=lazy]')) {
    if (element.getBoundingClientRect().top > ${height}) continue
    element.loading = 'eager'
    element.loading = 'lazy'
  }`

/** A header that went out of sight, for instance, slides back in. */
const SETTLED = `${TWO_FRAMES}.then(async () => {
  const moving = document.getAnimations().filter(({ playState, effect }) =>
    playState === 'running' && Number.isFinite(effect?.getComputedTiming().endTime))
  await Promise.allSettled(moving.map(({ finished }) => finished))
})`

/**
 * For a picture of the page down to a height. A header that stays in sight while its page scrolls would else be in the
 * middle of it, and what loads only when it comes into sight would be missing.
 */
export async function fromTop<Value>(
  { guest: { session }, frames }: LivePage,
  height: number,
  work: () => Promise<Value>,
): Promise<Value> {
  const { main } = frames
  if (!main) return work()
  const run = (script: string, limit = SCRIPT_LIMIT) => frames.evaluate(main, script, limit).catch(swallow)
  const loading = new Set<string>()
  const stopListening = [
    session.on('Network.requestWillBeSent', ({ requestId }) => loading.add(requestId)),
    session.on('Network.loadingFinished', ({ requestId }) => loading.delete(requestId)),
    session.on('Network.loadingFailed', ({ requestId }) => loading.delete(requestId)),
  ]
  try {
    await run(GO_TO_TOP)
    await run(loadPictures(height))
    const deadline = Date.now() + LOAD_LIMIT
    await run(SETTLED, ANIMATION_LIMIT)
    while (loading.size > 0 && Date.now() < deadline) {
      // Calls to a page that is lost fail at once: without a pause the whole program would stand still.
      await sleep(LOAD_POLL)
      await run(SETTLED, ANIMATION_LIMIT)
    }
    return await work()
  } finally {
    for (const stop of stopListening) stop()
    await run('globalThis.returnToPlace?.()')
  }
}
