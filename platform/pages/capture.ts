import type { Size } from '../inWindow/wire.ts'
import type { Session } from '../protocol/session.ts'
import { callWindow, type Guest } from './guest.ts'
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

/** The visible part of a page as a PNG data address, stretched to a size if one is given. */
export async function capture(
  { session, window }: Guest,
  { size, device, limit = LIMIT }: { size?: Size; device?: Device; limit?: number },
): Promise<string | undefined> {
  try {
    // A picture that is made smaller afterwards may lose a little on the way there.
    const format = size ? 'jpeg' : 'png'
    const { data } = await inViewTurn(session, async () => {
      const clip = device && (await asShown(session, device, limit))
      return session.send('Page.captureScreenshot', { format, clip, optimizeForSpeed: true }, limit)
    })
    return size ? await callWindow(window, 'shrink', data, size) : `data:image/png;base64,${data}`
  } catch {
    return undefined
  }
}
