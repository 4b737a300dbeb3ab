import { swallow } from '../debug.ts'
import type { Size } from '../inWindow/wire.ts'
import type { Device } from './inspector.ts'
import type { LivePage } from './livePage.ts'
import { inViewTurn } from './viewTurns.ts'

/** The page is laid out anew for each tile. */
const TILE_LIMIT = 20_000

/** The engine takes the scroll bars away for such a picture, and makes them again only when their style changes. */
const RENEW_SCROLL_BARS = `{
  const sheet = new CSSStyleSheet()
  sheet.replaceSync('* { scrollbar-width: none !important; scrollbar-color: red red !important }')
  document.adoptedStyleSheets.push(sheet)
  document.documentElement?.getBoundingClientRect()
  void document.adoptedStyleSheets.pop()
}`

export interface TiledPicture {
  png: Buffer
  /** In CSS pixels, also when the picture shows less. */
  pageHeight: number
}

interface Tile {
  x: number
  y: number
  width: number
  png: Buffer
}

/** On a dense screen the tiles have more pixels than their places say, and so has the whole. */
async function joinTiles({ width, height }: Size, tiles: Tile[]): Promise<Buffer> {
  const { default: sharp } = await import('sharp')
  const first = tiles[0]!
  const density = (await sharp(first.png).metadata()).width / first.width
  const dense = (length: number) => Math.round(length * density)
  const create = { width: dense(width), height: dense(height), channels: 3, background: 'white' } as const
  return sharp({ create, limitInputPixels: false })
    .composite(tiles.map(({ x, y, png }) => ({ input: png, left: dense(x), top: dense(y) })))
    .png()
    .toBuffer()
}

/**
 * For pictures that are larger than the page's bounds: a guest draws no more at a time, and the engine would fill the
 * rest with copies. With `maxHeight`, in CSS pixels, it shows the page from its top and in its full width, else the
 * visible part. Of a device it has the device's own pixels, or fewer where it would be higher than `maxHeight` in those.
 */
export async function captureInTiles(
  { guest: { session }, frames }: LivePage,
  device: Device | undefined,
  maxHeight?: number,
): Promise<TiledPicture> {
  const { cssContentSize: content, cssVisualViewport: view } = await session.send(
    'Page.getLayoutMetrics',
    undefined,
    TILE_LIMIT,
  )
  const zoom = view.zoom ?? 1
  const { scale = 1, deviceScaleFactor = 1 } = device ?? {}
  const densest = maxHeight ? Math.max(1, Math.floor(maxHeight / content.height)) : deviceScaleFactor
  const density = Math.min(deviceScaleFactor, densest)
  /** Of the picture for each one of the page. A phone shrinks a page that is made for wider screens. */
  const magnification = view.scale * density
  const pixels = (length: number) => Math.max(1, Math.round(length * zoom * magnification))
  const visible = {
    x: view.pageX * zoom,
    y: view.pageY * zoom,
    width: pixels(view.clientWidth),
    height: pixels(view.clientHeight),
  }
  const area = maxHeight
    ? { x: 0, y: 0, width: pixels(content.width), height: pixels(Math.min(content.height, maxHeight)) }
    : visible
  /** A tile ends where a pixel of the page does. */
  const drawn = (length: number) => Math.floor((length * scale) / density ** 2) * density || density
  const [across, down] = [drawn(visible.width), drawn(visible.height)]

  const tiles: Tile[] = []
  try {
    for (let y = 0; y < area.height; y += down) {
      for (let x = 0; x < area.width; x += across) {
        const [width, height] = [Math.min(across, area.width - x), Math.min(down, area.height - y)]
        const clip = {
          x: area.x + x / magnification,
          y: area.y + y / magnification,
          width: Math.round(width / magnification),
          height: Math.round(height / magnification),
          scale: magnification / deviceScaleFactor,
        }
        const wanted = { format: 'png', clip, captureBeyondViewport: true, optimizeForSpeed: true } as const
        const { data } = await inViewTurn(session, () =>
          session.send('Page.captureScreenshot', wanted, TILE_LIMIT),
        )
        tiles.push({ x, y, width, png: Buffer.from(data, 'base64') })
      }
    }
  } finally {
    for (const document of frames.all()) frames.evaluate(document, RENEW_SCROLL_BARS).catch(swallow)
  }
  return { png: await joinTiles(area, tiles), pageHeight: Math.ceil(content.height) }
}
