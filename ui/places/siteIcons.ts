import type { TabRecord } from '../../messages/tabState.ts'
import { swallow } from '../util/debug.ts'
import { loadPicture } from '../util/pictures.ts'

const STORED_AS = 'corvBookmarksBarFavicons'
const MAX_ICONS = 300
const MAX_LENGTH = 4096
/** In pixels; sharp on every screen at half of it. */
const SIZE = 32

/** The icons of visited sites by origin, the one learnt last at the end. */
let icons: Map<string, string> | undefined
/** The icons' own addresses, so that each is loaded once. */
const learnt = new Map<string, string>()

const isPicture = (picture: unknown): picture is string =>
  typeof picture === 'string' && picture.startsWith('data:image/') && picture.length < MAX_LENGTH

export function originOf(url: string): string | undefined {
  const { protocol = '', origin } = URL.parse(url) ?? {}
  return /^https?:$/.test(protocol) ? origin : undefined
}

function read(): Map<string, string> {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(STORED_AS) ?? '{}')
    const entries = Object.entries(stored ?? {})
    return new Map(entries.filter(([origin, picture]) => originOf(origin) === origin && isPicture(picture)))
  } catch {
    return new Map()
  }
}

const write = (all: Map<string, string>) =>
  localStorage.setItem(STORED_AS, JSON.stringify(Object.fromEntries(all)))

// Another window has changed them; the copy here would bring back what it has dropped.
addEventListener('storage', ({ key }) => {
  if (key === STORED_AS) icons = undefined
})

/** Sites offer icons of any size: only a small copy is worth keeping. */
async function shrink(picture: string): Promise<string> {
  const image = new Image(SIZE, SIZE)
  image.src = picture
  await image.decode()
  const canvas = document.createElement('canvas')
  canvas.width = SIZE
  canvas.height = SIZE
  canvas.getContext('2d')?.drawImage(image, 0, 0, SIZE, SIZE)
  return canvas.toDataURL()
}

/** The icons of the sites that the user visits, kept so that bookmarks have theirs at once and without a network. */
export const siteIcons = {
  get(url: string): string | undefined {
    icons ??= read()
    return icons.get(originOf(url) ?? '')
  },

  /** Gives the origin when its icon is new. */
  async learn({ url, favicon, private: isPrivate }: TabRecord): Promise<string | undefined> {
    const origin = originOf(url)
    if (!origin || !favicon?.url || isPrivate || learnt.get(origin) === favicon.url) return undefined
    learnt.set(origin, favicon.url)
    const original = await loadPicture(favicon.url)
    const picture = original && (await shrink(original).catch(swallow))
    if (!isPicture(picture) || picture === siteIcons.get(url)) return undefined

    icons ??= read()
    icons.delete(origin)
    icons.set(origin, picture)
    if (icons.size > MAX_ICONS) icons.delete(icons.keys().next().value!)
    write(icons)
    return origin
  },

  /** An icon tells that its site was visited: it goes with the history, unless one of these addresses needs it. */
  keepOnly(urls: readonly string[]): void {
    const origins = new Set(urls.map(originOf))
    icons = new Map([...read()].filter(([origin]) => origins.has(origin)))
    learnt.clear()
    write(icons)
  },
}
