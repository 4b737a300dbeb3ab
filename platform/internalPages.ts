import { readFile } from 'node:fs/promises'
import { contentType, fileInside } from './files.ts'
import {
  fromLocalAddress,
  isLocalAddress,
  LOCAL_ADDRESSES,
  serveLocalFile,
  toLocalAddress,
} from './localFiles.ts'
import type { PageRequest, RequestStep, Verdict } from './requests.ts'
import { ENGINE_ORIGIN } from './shared/origin.ts'

/**
 * The browser's own pages live under `zuli://app/` for everything above the layer. Chromium loads no scheme of
 * ours, so they come from a reserved https host, which resolves nowhere: they exist only through this step.
 */
const APP = 'zuli://app'

/** What the step of these pages has to see. */
export const RESERVED_ADDRESSES = [`${ENGINE_ORIGIN}/*`, LOCAL_ADDRESSES]

/** The interface's own files are not pages for a tab. */
const SERVED = ['/pages/', '/reader/', '/ext/', '/languages/', '/icons.css']

export function toEngineAddress(url: string): string {
  const isInternal = url === APP || url.startsWith(`${APP}/`)
  return isInternal ? ENGINE_ORIGIN + url.slice(APP.length) : toLocalAddress(url)
}

export function fromEngineAddress(url: string): string {
  if (isInternalAddress(url)) return APP + url.slice(ENGINE_ORIGIN.length)
  return isLocalAddress(url) ? fromLocalAddress(url) : url
}

/** Whether an address of the engine shows one of our pages; compares the whole origin. */
export const isInternalAddress = (url: string): boolean =>
  url === ENGINE_ORIGIN || url.startsWith(`${ENGINE_ORIGIN}/`)

/** Whose pages no web page may load: the browser's own, and the files of this computer. */
type Reserved = 'internal' | 'local'

const reservedFor = (url: string): Reserved | undefined =>
  isInternalAddress(url) ? 'internal' : isLocalAddress(url) ? 'local' : undefined

export interface InternalPages {
  step: RequestStep
  /** The program itself is about to load this address in that frame. Without it a page could send its tab there. */
  allow(frameId: string, engineAddress: string): void
  /** A frame shows another document now. */
  committed(frameId: string, engineAddress: string): void
  /** A document holds another one in a frame. */
  frameAdded(frameId: string, parentId: string): void
  frameEnded(frameId: string): void
}

/** As the engine writes it in a request: it escapes characters that an address may also hold as they are. */
function requestAddress(url: string): string {
  const address = new URL(url)
  address.hash = ''
  return address.href
}

const PAGE_HEADERS = {
  'Cache-Control': 'no-store',
  'X-Content-Type-Options': 'nosniff',
  'Content-Security-Policy':
    "default-src 'self'; img-src 'self' data: blob:; media-src 'self' data: blob:; style-src 'self' 'unsafe-inline'; " +
    "object-src 'none'; base-uri 'none'; form-action 'none'; frame-ancestors 'self'",
}

const bad = (): Verdict => ({
  action: 'answer',
  status: 400,
  headers: { 'Content-Type': 'text/html' },
  body: Buffer.from('bad'),
})

export function createInternalPages(appFolder: string): InternalPages {
  const allowed = new Map<string, string>()
  const shown = new Map<string, Reserved | 'web'>()
  /** Until a frame reports its new page nobody can tell that page's requests from the old one's: both wait. */
  const arriving = new Map<string, (() => void)[]>()
  const parents = new Map<string, string>()

  function mayLoad({ type, frameId, url }: PageRequest, reserved: Reserved): boolean {
    if (type === 'Document' && allowed.get(frameId) === requestAddress(url)) {
      allowed.delete(frameId)
      if (shown.get(frameId) !== reserved && !arriving.has(frameId)) arriving.set(frameId, [])
      return true
    }
    return (shown.get(frameId) ?? shown.get(parents.get(frameId) ?? '')) === reserved
  }

  function arrived(frameId: string): void {
    const waiting = arriving.get(frameId) ?? []
    arriving.delete(frameId)
    for (const goOn of waiting) goOn()
  }

  function judge(request: PageRequest, reserved: Reserved): Verdict | Promise<Verdict> {
    const { url, type } = request
    if (!mayLoad(request, reserved)) return { action: type === 'Document' ? 'stay' : 'block' }
    return reserved === 'internal' ? serve(url) : serveLocalFile(url)
  }

  async function serve(url: string): Promise<Verdict> {
    const path = new URL(url).pathname
    const file = SERVED.some(start => path.startsWith(start)) ? fileInside(appFolder, path) : undefined
    if (!file) return bad()
    try {
      const body = await readFile(file)
      return {
        action: 'answer',
        status: 200,
        headers: { ...PAGE_HEADERS, 'Content-Type': contentType(file) },
        body,
      }
    } catch {
      return { action: 'block' }
    }
  }

  return {
    step(request) {
      const reserved = reservedFor(request.url)
      if (!reserved) return undefined
      const waiting = request.type === 'Document' ? undefined : arriving.get(request.frameId)
      if (!waiting) return judge(request, reserved)
      return new Promise<void>(goOn => waiting.push(goOn)).then(() => judge(request, reserved))
    },
    allow(frameId, engineAddress) {
      if (reservedFor(engineAddress)) allowed.set(frameId, requestAddress(engineAddress))
    },
    committed(frameId, engineAddress) {
      const reserved = reservedFor(engineAddress)
      if (reserved) shown.set(frameId, reserved)
      else if (/^https?:/.test(engineAddress)) shown.set(frameId, 'web')
      else shown.delete(frameId)
      arrived(frameId)
    },
    frameAdded: (frameId, parentId) => parents.set(frameId, parentId),
    frameEnded(frameId) {
      allowed.delete(frameId)
      shown.delete(frameId)
      parents.delete(frameId)
      arrived(frameId)
    },
  }
}
