import type { Size } from '../inWindow/wire.ts'
import type { Session } from '../protocol/session.ts'
import type { Guest } from './guest.ts'
import type { Device } from './inspector.ts'
import { inViewTurn } from './viewTurns.ts'

/** A page that is not drawn never answers. */
const LIMIT = 2000

/** Left alone, the engine asks for all the pixels of the device, which are more than its guest has. */
async function asShown(session: Session, { scale, deviceScaleFactor }: Device, limit: number) {
  const { cssVisualViewport: view } = await session.send('Page.getLayoutMetrics', undefined, limit)
  const { pageX: x, pageY: y, clientWidth: width, clientHeight: height } = view
  return { x, y, width, height, scale: (view.scale * scale) / deviceScaleFactor }
}

/** The visible part of a page as a PNG data address. */
export async function capture(
  { session }: Guest,
  { device, limit = LIMIT }: { device?: Device; limit?: number } = {},
): Promise<string | undefined> {
  try {
    const { data } = await inViewTurn(session, async () => {
      const clip = device && (await asShown(session, device, limit))
      return session.send('Page.captureScreenshot', { format: 'png', clip, optimizeForSpeed: true }, limit)
    })
    return `data:image/png;base64,${data}`
  } catch {
    return undefined
  }
}

/**
 * A picture of the visible part that fits into a size. It is the first of a film, as those come small from the engine:
 * a screenshot, made small afterwards, takes twenty times the work.
 */
export function capturePreview({ session }: Guest, { width, height }: Size): Promise<string | undefined> {
  return inViewTurn(session, async () => {
    try {
      const [{ data }] = await Promise.all([
        session.next('Page.screencastFrame', LIMIT),
        session.send('Page.startScreencast', { format: 'jpeg', maxWidth: width, maxHeight: height }, LIMIT),
      ])
      return `data:image/jpeg;base64,${data}`
    } catch {
      return undefined
    } finally {
      session.tell('Page.stopScreencast')
    }
  })
}
