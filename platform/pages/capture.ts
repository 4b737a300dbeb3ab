import type { Rectangle, Size } from '../inWindow/wire.ts'
import { callWindow, type Guest } from './guest.ts'

/** A page that is not drawn never answers. */
const LIMIT = 2000
/** The page is laid out anew for each piece of a whole picture. */
const TILE_LIMIT = 20_000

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

/** The engine takes the scroll bars away for a whole picture, and makes them again only when their style changes. */
export const RENEW_SCROLL_BARS = `{
  const sheet = new CSSStyleSheet()
  sheet.replaceSync('* { scrollbar-width: none !important; scrollbar-color: red red !important }')
  document.adoptedStyleSheets.push(sheet)
  document.documentElement?.getBoundingClientRect()
  void document.adoptedStyleSheets.pop()
}`

export interface WholePicture {
  /** In pixels of the window, as are the places of the tiles. A tile's PNG may have more of them. */
  size: Size
  tiles: (Rectangle & { png: Buffer })[]
  /** In CSS pixels, also when the picture shows less. */
  pageHeight: number
}

/**
 * The page from its top down to `maxHeight` CSS pixels at most, in its full width. It comes in tiles: a guest draws no
 * more than its own size at a time, and the engine fills a larger picture with copies of that.
 */
export async function captureWhole({ session }: Guest, maxHeight: number): Promise<WholePicture> {
  const { cssContentSize, cssVisualViewport: view } = await session.send(
    'Page.getLayoutMetrics',
    undefined,
    TILE_LIMIT,
  )
  const pageHeight = Math.ceil(cssContentSize.height)
  const zoomed = (length: number) => Math.max(1, Math.round(length * (view.zoom ?? 1)))
  const size = { width: zoomed(cssContentSize.width), height: zoomed(Math.min(pageHeight, maxHeight)) }
  const [across, down] = [zoomed(view.clientWidth), zoomed(view.clientHeight)]
  const tiles: WholePicture['tiles'] = []
  for (let y = 0; y < size.height; y += down) {
    for (let x = 0; x < size.width; x += across) {
      const area = { x, y, width: Math.min(across, size.width - x), height: Math.min(down, size.height - y) }
      const { data } = await session.send(
        'Page.captureScreenshot',
        { format: 'png', optimizeForSpeed: true, captureBeyondViewport: true, clip: { ...area, scale: 1 } },
        TILE_LIMIT,
      )
      tiles.push({ ...area, png: Buffer.from(data, 'base64') })
    }
  }
  return { size, tiles, pageHeight }
}
