import { swallow } from '../debug.ts'
import { evaluate } from '../protocol/evaluate.ts'
import type { Session } from '../protocol/session.ts'
import { withinLimit } from '../timeLimit.ts'
import type { FrameDocument, Frames } from './frames.ts'
import type { LivePage } from './livePage.ts'

const LIMIT = 1500

/** A script that never ends would keep its process, and all later pages of its site with it. */
export async function interruptIfHung(session: Session): Promise<void> {
  let hasLeft = false
  const stop = session.on('Page.frameNavigated', ({ frame }) => {
    hasLeft ||= !frame.parentId
  })
  // A refusal is an answer, too: the next page is just coming.
  const answer = evaluate(session, { expression: '0' }).then(
    () => true,
    () => true,
  )
  const hasAnswered = await withinLimit(answer, LIMIT, false)
  stop()
  // It would hit the page that comes next, and the scripts that begin it.
  if (hasAnswered || hasLeft) return
  await session.send('Runtime.terminateExecution', undefined, LIMIT).catch(swallow)
}

const printing = new WeakSet<FrameDocument>()

export function notePrinting(frames: Frames): void {
  frames.on('message', (message, document) => {
    if (message.type !== 'print') return
    if (message.isOpen) printing.add(document)
    else printing.delete(document)
  })
}

/** The engine's print dialog covers the window, and goes only with its page, which stands still meanwhile. */
async function whenPrinting({ frames }: LivePage): Promise<void> {
  if (frames.all().some(document => printing.has(document))) return
  await new Promise<void>(resolve => {
    frames.on('message', message => message.type === 'print' && resolve())
  })
}

/** Lets a page say its last words, which the removal of its element would cut off. */
export const unload = (page: LivePage): Promise<void> =>
  Promise.race([sayLastWords(page), whenPrinting(page)])

async function sayLastWords({ guest: { session }, frames }: LivePage): Promise<void> {
  const { main } = frames
  if (!main) return
  await Promise.all(frames.sessions().map(interruptIfHung))
  const isGone = session.next('Page.frameNavigated', LIMIT)
  try {
    // Its own process makes the empty page, and so has run the old one's handlers by then.
    await Promise.all([isGone, frames.evaluate(main, "location.replace('about:blank')", LIMIT)])
  } catch (error) {
    swallow(error)
  }
}
