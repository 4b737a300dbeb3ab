import { clamp } from '../../ext/clamp.ts'
import {
  APP_PAGE_SCRIPT,
  type AppPageScript,
  FETCH_MS,
  MAX_MANIFEST,
  type PageFacts,
  type PageIcon,
} from '../../messages/apps.ts'

const MAX_TITLE = 300
const MAX_ADDRESS = 4096
const MAX_ICONS = 12
const MAX_SIZES = 100
const MAX_ERROR = 200
const MAX_COLOR = 100
const NO_COLOR = '#010203'

const IMAGE_MS = 6000
const SMALLEST_SIDE = 16
const LARGEST_SIDE = 256

const linksTo = (selector: string) => [
  ...document.querySelectorAll<HTMLLinkElement>(`link:is(${selector})[href]`),
]
const manifestLink = () => linksTo('[rel~="manifest" i]').find(({ href }) => href !== '')

// Pages can hide a document's own properties behind elements of the same name.
const readTitle = Object.getOwnPropertyDescriptor(Document.prototype, 'title')!.get!

/** Any colour that the engine knows as "#rrggbb"; nothing for one with transparency. */
function toHex(value: unknown): string | null {
  if (typeof value !== 'string' || value === '' || value.length > MAX_COLOR) return null
  const context = new OffscreenCanvas(1, 1).getContext('2d')
  if (!context) return null
  // What is no colour leaves the last one in place.
  context.fillStyle = NO_COLOR
  context.fillStyle = value
  const color = context.fillStyle
  if (color === NO_COLOR && value.trim().toLowerCase() !== NO_COLOR) return null
  // The engine writes only opaque colours in this way.
  return /^#[\da-f]{6}$/.test(color) ? color : null
}

async function fetchManifest({ href, crossOrigin }: HTMLLinkElement): Promise<Partial<PageFacts>> {
  try {
    const response = await fetch(href, {
      credentials: crossOrigin === 'use-credentials' ? 'include' : 'omit',
      cache: 'no-cache',
      signal: AbortSignal.timeout(FETCH_MS),
    })
    if (!response.ok) return { manifestError: `HTTP ${response.status}` }
    const text = await response.text()
    return text.length > MAX_MANIFEST ? { manifestError: 'too big' } : { manifestText: text }
  } catch (error) {
    return { manifestError: String(error instanceof Error ? error.message : error).slice(0, MAX_ERROR) }
  }
}

function colorsOf(manifestText: string | null | undefined): PageFacts['colors'] {
  try {
    const { theme_color, background_color } = JSON.parse(manifestText ?? '')
    return { theme: toHex(theme_color), background: toHex(background_color) }
  } catch {
    return {}
  }
}

function icons(): PageIcon[] {
  return linksTo('[rel~="icon" i], [rel~="apple-touch-icon" i]')
    .slice(0, MAX_ICONS)
    .map(link => ({
      src: link.href.slice(0, MAX_ADDRESS),
      sizes: (link.getAttribute('sizes') ?? '').slice(0, MAX_SIZES),
      touch: link.matches('[rel~="apple-touch-icon" i]'),
    }))
}

async function readPage(): Promise<PageFacts> {
  const link = manifestLink()
  const manifest = link ? await fetchManifest(link) : {}
  return {
    title: readTitle.call(document).slice(0, MAX_TITLE),
    manifestUrl: link?.href.slice(0, MAX_ADDRESS) ?? null,
    manifestText: null,
    manifestError: null,
    ...manifest,
    icons: icons(),
    meta: toHex(document.querySelector<HTMLMetaElement>('meta[name="theme-color" i]')?.content),
    colors: colorsOf(manifest.manifestText),
  }
}

function load(src: string): Promise<HTMLImageElement | undefined> {
  return new Promise(resolve => {
    const image = new Image()
    image.onload = () => resolve(image)
    image.onerror = () => resolve(undefined)
    setTimeout(resolve, IMAGE_MS)
    image.src = src
  })
}

/** Draws the picture into the middle of a square without colour. */
async function drawIcon(src: string): Promise<string | null> {
  const image = await load(src)
  if (!image) return null
  // A drawing need not have a size.
  const width = image.naturalWidth || LARGEST_SIDE
  const height = image.naturalHeight || LARGEST_SIDE
  const side = clamp(Math.max(width, height), SMALLEST_SIDE, LARGEST_SIDE)
  const scale = side / Math.max(width, height)
  const canvas = document.createElement('canvas')
  Object.assign(canvas, { width: side, height: side })
  const context = canvas.getContext('2d')
  if (!context) return null
  context.imageSmoothingQuality = 'high'
  context.drawImage(
    image,
    (side - width * scale) / 2,
    (side - height * scale) / 2,
    width * scale,
    height * scale,
  )
  try {
    return canvas.toDataURL('image/png')
  } catch {
    // It was redirected to another site, whose pictures the page may show but not read.
    return null
  }
}

const script: AppPageScript = { hasManifest: () => manifestLink() !== undefined, readPage, drawIcon }

Object.assign(globalThis, { [APP_PAGE_SCRIPT]: script })
