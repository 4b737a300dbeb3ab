import { ENGINE_ORIGIN } from '../shared/origin.ts'
import { send } from './line.ts'

// Pages can hide a document's own properties behind elements of the same name.
const readTitle = Object.getOwnPropertyDescriptor(Document.prototype, 'title')!.get!

/** A page can change its head thousands of times a second, and every report is work for the whole browser. */
const REPORT_PAUSE = 100
const MAX_TITLE = 1024
const MAX_ICONS = 16
/** An icon may be written into its address. */
const MAX_ICON_ADDRESS = 200_000

/** Does the work at once, and for all calls of the pause that follows once more at its end. */
function withPauses(work: () => void): () => void {
  let isPausing = false
  let isWanted = false
  return function run() {
    isWanted = isPausing
    if (isPausing) return
    isPausing = true
    setTimeout(() => {
      isPausing = false
      if (isWanted) run()
    }, REPORT_PAUSE)
    work()
  }
}

/** Any CSS colour as "#rrggbb", without its transparency. */
function toHex(color: string): string | null {
  if (!CSS.supports('color', color)) return null
  const context = new OffscreenCanvas(1, 1).getContext('2d')
  if (!context) return null
  context.fillStyle = color
  context.fillRect(0, 0, 1, 1)
  const [red = 0, green = 0, blue = 0, alpha] = context.getImageData(0, 0, 1, 1).data
  return alpha ? `#${[red, green, blue].map(value => value.toString(16).padStart(2, '0')).join('')}` : null
}

function themeColor(): string | null {
  const metas = document.querySelectorAll<HTMLMetaElement>('meta[name="theme-color" i]')
  const meta = [...metas].find(({ media }) => !media || matchMedia(media).matches)
  return meta ? toHex(meta.content) : null
}

function icons(): string[] {
  const links = document.querySelectorAll<HTMLLinkElement>('link[rel~="icon" i][href]')
  const addresses = [...links]
    .slice(0, MAX_ICONS)
    .map(link => link.href)
    .filter(address => address && address.length <= MAX_ICON_ADDRESS)
  if (addresses.length > 0) return addresses
  const hasServer = /^https?:$/.test(location.protocol) && location.origin !== ENGINE_ORIGIN
  return hasServer ? [new URL('/favicon.ico', location.href).href] : []
}

/** Reports the page's title, icons and theme colour when its head is there, and whenever one of them changes. */
export function watchHead(): void {
  const last: { title?: string; icons?: string; color?: string } = {}
  let isParsed = document.readyState !== 'loading'

  function report(): void {
    const title: string = readTitle.call(document).slice(0, MAX_TITLE)
    if (title !== last.title && (title !== '' || isParsed)) {
      last.title = title
      send({ type: 'title', title })
    }
    // Further icons may follow in a head that is still coming in.
    if (!isParsed) return
    const found = icons()
    if (last.icons !== found.join('\n')) {
      last.icons = found.join('\n')
      send({ type: 'icons', icons: found })
    }
    const color = themeColor()
    if (last.color !== String(color)) {
      last.color = String(color)
      send({ type: 'themeColor', color })
    }
  }

  const reportSoon = withPauses(report)
  const headObserver = new MutationObserver(reportSoon)
  let head: HTMLHeadElement | undefined
  function followHead(): void {
    if (!(document.head instanceof HTMLHeadElement) || document.head === head) return
    head = document.head
    headObserver.disconnect()
    headObserver.observe(head, { subtree: true, childList: true, characterData: true, attributes: true })
    rootObserver.disconnect()
    rootObserver.observe(document, { childList: true })
    if (document.documentElement) rootObserver.observe(document.documentElement, { childList: true })
    reportSoon()
  }
  // Until the head is there, and again when a script replaces it.
  const rootObserver = new MutationObserver(followHead)
  rootObserver.observe(document, { childList: true, subtree: true })
  followHead()

  function onParsed(): void {
    isParsed = true
    report()
  }
  if (isParsed) onParsed()
  else document.addEventListener('DOMContentLoaded', onParsed, { once: true })
  matchMedia('(prefers-color-scheme: dark)').addEventListener('change', report)
}
