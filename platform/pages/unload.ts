import { setTimeout as sleep } from 'node:timers/promises'
import { swallow } from '../debug.ts'
import type { Session } from '../protocol/session.ts'
import { withinLimit } from '../timeLimit.ts'
import type { FrameDocument, Frames } from './frames.ts'
import type { Guest } from './guest.ts'
import type { LivePage } from './livePage.ts'

const LIMIT = 1500
/** What a page does as it goes can take this long, as on a busy computer. */
const LAST_LIMIT = 5000
const PAUSE = 300
/** What another page of the same process computes may take this long. */
const PATIENCE = 20_000
const MAX_LAST_WORDS = 10
/** The load for which a page is left has begun by then, or there is none. */
const BEGINNING_LIMIT = 1000
/** What has been answered becomes a page soon, unless the process hangs in which the engine begins it. */
const ARRIVAL_LIMIT = 8000

/** Once the next page has come, an interruption would hit the scripts that begin that one. */
function watchForNext(session: Session) {
  const next = { hasCome: false, arrival: Promise.resolve(), stopWatching: () => {} }
  next.arrival = new Promise(resolve => {
    next.stopWatching = session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.parentId) return
      next.hasCome = true
      resolve()
    })
  })
  return next
}

/** Whether a call ends in time. A refusal is a sign of life, too: the next page is just coming. */
const isSettled = (call: Promise<unknown>, limit: number) =>
  withinLimit(
    call.then(
      () => true,
      () => true,
    ),
    limit,
    false,
  )

/** A page that stands still in its debugger answers, as long as it need not wait for a promise. */
export async function hangs(session: Session, limit = LIMIT): Promise<boolean> {
  const next = watchForNext(session)
  const hasAnswered = await isSettled(session.send('Runtime.evaluate', { expression: '0' }), limit)
  next.stopWatching()
  return !hasAnswered && !next.hasCome
}

/**
 * Whether another page is silent, too. The two may share a process, where the script that runs can be the other's: an export
 * that the user waits for, say.
 */
export type AreOthersSilent = () => Promise<boolean>

export async function areSilent(pages: Iterable<[Guest, Frames]>): Promise<boolean> {
  const answers = [...pages].flatMap(([{ session, command }, frames]) => {
    const parts = frames.sessions().filter(each => each !== session)
    // A page on its way to the next one answers only this.
    return [command('runNothing'), ...parts.map(part => part.send('Runtime.evaluate', { expression: '0' }))]
  })
  const areSettled = await Promise.all(answers.map(answer => isSettled(answer, PAUSE)))
  return areSettled.includes(false)
}

async function hangsForGood(session: Session, areOthersSilent: AreOthersSilent): Promise<boolean> {
  return (await hangs(session)) && (!(await areOthersSilent()) || (await hangs(session, PATIENCE)))
}

const endScript = (session: Session) =>
  session.send('Runtime.terminateExecution', undefined, LIMIT).catch(swallow)

/** A script that never ends would keep its process, and all later pages of its site with it. */
export async function interruptIfHung(session: Session, areOthersSilent: AreOthersSilent): Promise<void> {
  if (await hangsForGood(session, areOthersSilent)) await endScript(session)
}

/** Settles when a page that hangs works again, or is gone. */
export async function whenAwake({ command }: Guest): Promise<void> {
  const answer = () => command('runNothing').catch(swallow)
  for (let isAwake = false; !isAwake; ) {
    await answer()
    // It may have answered between two of its scripts.
    await sleep(PAUSE)
    isAwake = await isSettled(answer(), PAUSE)
  }
}

interface NextPage {
  /** Without one that is still to come, a page that was left stays. */
  isAwaited(): boolean
  /** Whether it waits for something else, such as its server: what the page does meanwhile holds nothing up. */
  isHeldUp(): boolean
  /** For how long it has been coming since its server has answered, in ms. */
  arrivalTime(): number
}

/**
 * Follows a page that has been left until the next one is there, which waits for its last word. A script that hangs, or
 * `isHung` already, is ended unless it can be another page's. False when the page hangs all the same, by a timer for
 * instance, or when the next one begins in the process of such a page, which the site's worker has kept: it will never come.
 */
export async function makesWay(
  { session, command }: Guest,
  isHung: boolean,
  nextPage: NextPage,
  areOthersSilent: AreOthersSilent,
): Promise<boolean> {
  const next = watchForNext(session)
  const begun = performance.now()
  const isBeginning = () => performance.now() - begun < BEGINNING_LIMIT
  const pause = () => Promise.race([sleep(PAUSE), next.arrival])
  let limit = isHung && !(await areOthersSilent()) ? PAUSE : LAST_LIMIT
  let isInterrupted = false
  try {
    while (!next.hasCome && session.isOpen && (nextPage.isAwaited() || isBeginning())) {
      if (nextPage.isHeldUp()) {
        await pause()
        continue
      }
      if (nextPage.arrivalTime() > ARRIVAL_LIMIT) return false
      // The engine holds back all that the session asks of the page meanwhile, but for the end of its script.
      if (await isSettled(Promise.race([command('runNothing'), next.arrival]), limit)) await pause()
      else if (next.hasCome || !nextPage.isAwaited()) return true
      else if (nextPage.isHeldUp()) continue
      else if (isInterrupted || (await areOthersSilent())) return false
      else {
        session.tell('Runtime.terminateExecution')
        isInterrupted = true
      }
      limit = LAST_LIMIT
    }
    return true
  } finally {
    next.stopWatching()
  }
}

const printing = new WeakSet<FrameDocument>()

export function notePrinting(frames: Frames): void {
  frames.on('message', (message, document) => {
    if (message.type !== 'print') return
    if (message.isOpen) printing.add(document)
    else printing.delete(document)
  })
}

export const isPrinting = ({ frames }: LivePage): boolean =>
  frames.all().some(document => printing.has(document))

/** The engine's print dialog covers the window, and goes only with its page, which stands still meanwhile. */
async function whenPrinting(page: LivePage): Promise<void> {
  const { frames } = page
  if (isPrinting(page)) return
  await new Promise<void>(resolve => {
    frames.on('message', message => message.type === 'print' && resolve())
  })
}

/** Lets a page say its last words, which the removal of its element would cut off. */
export const unload = (page: LivePage, areOthersSilent: AreOthersSilent): Promise<void> =>
  Promise.race([sayLastWords(page, areOthersSilent), whenPrinting(page)])

async function sayLastWords(
  { guest: { session }, frames }: LivePage,
  areOthersSilent: AreOthersSilent,
): Promise<void> {
  const { main } = frames
  if (!main) return
  let isPatient = true
  const calm = async (part: Session) => {
    if (!(await hangsForGood(part, areOthersSilent))) return
    isPatient = false
    // Its timers would begin anew. What the page does as it goes is still done.
    session.tell('Page.setWebLifecycleState', { state: 'frozen' })
    await endScript(part)
  }
  await Promise.all(frames.sessions().map(calm))
  const next = session.next('Page.frameNavigated')
  // Its own process makes the empty page, and so has run the old one's handlers by then.
  frames.evaluate(main, "location.replace('about:blank')", LIMIT).catch(swallow)
  // Each of them can hang. The process would go on with it, and may have other pages, or get the site's next one.
  for (let limit = LIMIT, tries = 0; tries < MAX_LAST_WORDS; limit = PAUSE, tries++) {
    if (await isSettled(next, limit)) return
    // The page may have closed itself once it had given the other one its work.
    if (isPatient && (await areOthersSilent()) && (await isSettled(next, PATIENCE))) return
    isPatient = false
    session.tell('Runtime.terminateExecution')
  }
}
