import type { Size } from '../inWindow/wire.ts'
import { callWindow, type Guest } from './guest.ts'

/** A page that is not drawn never answers. */
const LIMIT = 2000

/** The visible part of a page as a PNG data address, stretched to a size if one is given. */
export async function capture(
  { session, window }: Guest,
  size?: Size,
  limit = LIMIT,
): Promise<string | undefined> {
  try {
    // A picture that is made smaller afterwards may lose a little on the way there.
    const format = size ? 'jpeg' : 'png'
    const { data } = await session.send('Page.captureScreenshot', { format, optimizeForSpeed: true }, limit)
    return size ? await callWindow(window, 'shrink', data, size) : `data:image/png;base64,${data}`
  } catch {
    return undefined
  }
}
