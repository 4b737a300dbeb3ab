import { readFile } from 'node:fs/promises'
import { contentType, fileInside } from './files.ts'
import type { PageRequest, RequestStep, Verdict } from './requests.ts'
import { ENGINE_ORIGIN } from './shared/origin.ts'

/**
 * The browser's own pages live under `zuli://app/` for everything above the layer. Chromium loads no scheme of
 * ours, so they come from a reserved https host, which resolves nowhere: they exist only through this step.
 */
const APP = 'zuli://app'

/** The interface's own files are not pages for a tab. */
const SERVED = ['/pages/', '/reader/', '/ext/', '/icons.css']

export function toEngineAddress(url: string): string {
  return url === APP || url.startsWith(`${APP}/`) ? ENGINE_ORIGIN + url.slice(APP.length) : url
}

export function fromEngineAddress(url: string): string {
  return isInternalAddress(url) ? APP + url.slice(ENGINE_ORIGIN.length) : url
}

/** Whether an address of the engine shows one of our pages; compares the whole origin. */
export const isInternalAddress = (url: string): boolean =>
  url === ENGINE_ORIGIN || url.startsWith(`${ENGINE_ORIGIN}/`)

export interface InternalPages {
  step: RequestStep
  /** The program itself is about to load this address in that frame. Without it a page could send its tab there. */
  allow(frameId: string, engineAddress: string): void
  /** A frame shows another document now. */
  committed(frameId: string, engineAddress: string): void
  frameEnded(frameId: string): void
}

const withoutFragment = (url: string) => url.split('#', 1)[0]!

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
  const shown = new Set<string>()

  function mayLoad({ type, frameId, url }: PageRequest): boolean {
    if (type === 'Document' && allowed.get(frameId) === withoutFragment(url)) {
      allowed.delete(frameId)
      // The document's files can be asked for before the frame reports its new page.
      shown.add(frameId)
      return true
    }
    return shown.has(frameId)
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
      if (!isInternalAddress(request.url)) return undefined
      if (mayLoad(request)) return serve(request.url)
      return { action: request.type === 'Document' ? 'stay' : 'block' }
    },
    allow(frameId, engineAddress) {
      if (isInternalAddress(engineAddress)) allowed.set(frameId, withoutFragment(engineAddress))
    },
    committed(frameId, engineAddress) {
      if (isInternalAddress(engineAddress)) shown.add(frameId)
      else shown.delete(frameId)
    },
    frameEnded(frameId) {
      allowed.delete(frameId)
      shown.delete(frameId)
    },
  }
}
