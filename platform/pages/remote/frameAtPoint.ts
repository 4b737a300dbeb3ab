import { swallow } from '../../debug.ts'
import type { Session } from '../../protocol/session.ts'
import type { Frames } from '../frames.ts'

const LIMIT = 1000

/** In CSS pixels of the viewport of the session's frame. */
export interface FramePoint {
  session: Session
  x: number
  y: number
}

async function stepInside(frames: Frames, { session, x, y }: FramePoint): Promise<FramePoint | undefined> {
  const expression = `document.elementFromPoint(${x}, ${y})`
  const top = frames.all().find(document => document.session === session)
  const { result } = await session.send('Runtime.evaluate', { expression, contextId: top?.contextId }, LIMIT)
  const { objectId } = result
  if (!objectId) return undefined
  try {
    const { node } = await session.send('DOM.describeNode', { objectId }, LIMIT)
    const inner = frames.all().find(document => document.frameId === node.frameId)
    if (!inner || inner.session === session) return undefined
    const [left = 0, upper = 0] = (await session.send('DOM.getBoxModel', { objectId }, LIMIT)).model.content
    return { session: inner.session, x: x - left, y: y - upper }
  } finally {
    session.tell('Runtime.releaseObject', { objectId })
  }
}

/** In a page that is drawn unseen, the engine does not find the frames of other sites under the mouse. */
export async function frameAtPoint(frames: Frames, point: FramePoint): Promise<FramePoint> {
  const inner = frames.sessions().length > 1 ? await stepInside(frames, point).catch(swallow) : undefined
  return inner ? frameAtPoint(frames, inner) : point
}
