import { readFile } from 'node:fs/promises'
import { VIEW_SOURCE, withoutFragment } from './addresses.ts'
import {
  fromStandInAddress,
  isStandInAddress,
  STAND_IN_ADDRESSES,
  toStandInAddress,
} from './extensions/standIn.ts'
import { contentType, fileInside } from './files.ts'
import {
  fromLocalAddress,
  isLocalAddress,
  LOCAL_ADDRESSES,
  serveLocalFile,
  toLocalAddress,
} from './localFiles.ts'
import type { PageRequest, RequestStep, Verdict } from './requests.ts'
import { ENGINE_ORIGIN, RESERVED_HOST } from './shared/origin.ts'
import { withinLimit } from './timeLimit.ts'

/**
 * The browser's own pages live under `zuli://app/` for everything above the layer. Chromium loads no scheme of
 * ours, so they come from a reserved https host, which resolves nowhere: they exist only through this step.
 */
const APP = 'zuli://app'

/** What the step of these pages has to see. */
export const RESERVED_ADDRESSES = [`${ENGINE_ORIGIN}/*`, ...LOCAL_ADDRESSES, STAND_IN_ADDRESSES]

/** The interface's own files are not pages for a tab. */
const SERVED = ['/pages/', '/reader/', '/ext/', '/languages/', '/icons.css']

export function toEngineAddress(url: string): string {
  const isInternal = url === APP || url.startsWith(`${APP}/`)
  return isInternal ? ENGINE_ORIGIN + url.slice(APP.length) : toLocalAddress(toStandInAddress(url))
}

export function fromEngineAddress(url: string): string {
  if (isInternalAddress(url)) return APP + url.slice(ENGINE_ORIGIN.length)
  if (isStandInAddress(url)) return fromStandInAddress(url)
  return isLocalAddress(url) ? fromLocalAddress(url) : url
}

/** Whether an address of the engine shows one of our pages; compares the whole origin. */
export const isInternalAddress = (url: string): boolean =>
  url === ENGINE_ORIGIN || url.startsWith(`${ENGINE_ORIGIN}/`)

/** Whose pages no web page may load: the browser's own, the files of this computer, and those of extensions. */
type Reserved = 'internal' | 'local' | 'standIn'

function reservedFor(url: string): Reserved | undefined {
  if (isInternalAddress(url)) return 'internal'
  if (isStandInAddress(url)) return 'standIn'
  return isLocalAddress(url) ? 'local' : undefined
}

/**
 * Whether an address names one of the reserved hosts, in whatever spelling. Such an address never loads: whoever may
 * see what lies there says `zuli:` or `file:`.
 */
export function namesReservedHost(url: string): boolean {
  if (!URL.canParse(url)) return false
  const { protocol, hostname, href } = new URL(url)
  if (protocol === VIEW_SOURCE || protocol === 'blob:') return namesReservedHost(href.slice(protocol.length))
  return RESERVED_HOST.test(hostname)
}

export interface InternalPages {
  step: RequestStep
  /** The program itself is about to load this address in that frame. Without it a page could send its tab there. */
  allow(frameId: string, engineAddress: string): void
  /** A frame shows another document now. */
  committed(frameId: string, engineAddress: string): void
  /** A document holds another one in a frame. */
  frameAdded(frameId: string, parentId: string): void
  frameEnded(frameId: string): void
  /** Lets a `zuli:` page, and the workers in its folder, use these sources too. */
  widenPolicy(page: string, sources: Policy): void
  /** Answers our own pages, and no others, when they fetch or show what lies under a path in place of a file. */
  provide(path: string, provider: Provider): void
  /** Asked whether a frame may stand in for this page of an extension; until somebody answers, none may. */
  onStandIn(mayStandIn: MayStandIn): void
}

type MayStandIn = (frameId: string, url: string) => Promise<boolean>

type Provider = (request: PageRequest) => Verdict | Promise<Verdict>

const PROVIDED_TYPES: PageRequest['type'][] = ['Image', 'Fetch', 'XHR']

type Policy = Partial<typeof POLICY>

/** As the engine writes it in a request: it escapes characters that an address may also hold as they are. */
const requestAddress = (url: string) => withoutFragment(new URL(url).href)

const PAGE_HEADERS = { 'Cache-Control': 'no-store', 'X-Content-Type-Options': 'nosniff' }

/** The sources that our pages may use; none where a directive has none. */
const POLICY = {
  'default-src': "'self'",
  'script-src': "'self'",
  'img-src': "'self' data: blob:",
  'media-src': "'self' data: blob:",
  'style-src': "'self' 'unsafe-inline'",
  'object-src': '',
  'base-uri': '',
  'form-action': '',
  'frame-ancestors': "'self'",
}

const writePolicy = (more: Partial<Record<string, string>> = {}) =>
  Object.entries(POLICY)
    .map(([name, sources]) => `${name} ${`${sources} ${more[name] ?? ''}`.trim() || "'none'"}`)
    .join('; ')

const bad = (): Verdict => ({
  action: 'answer',
  status: 400,
  headers: { 'Content-Type': 'text/html' },
  body: Buffer.from('bad'),
})

/** Far longer than a frame takes to report its new page; a load that brings no page is never reported. */
const ARRIVAL_LIMIT = 2000

/** What is known of a frame. */
interface FrameState {
  parentId?: string
  /** Absent while it shows a document that its parent wrote. */
  shown?: Reserved | 'web'
  /** The address that the program is about to load in it, until it is there: it can be asked for twice. */
  allowed?: string
  /** Until a frame reports its new page nobody can tell that page's requests from the old one's: both wait. */
  waiting?: (() => void)[]
}

export function createInternalPages(appFolder: string): InternalPages {
  const frames = new Map<string, FrameState>()
  /** By the address of a folder. */
  const widened = new Map<string, Policy>()
  const providers = new Map<string, Provider>()
  let mayStandIn: MayStandIn | undefined

  function stateOf(frameId: string): FrameState {
    const frame = frames.get(frameId) ?? {}
    frames.set(frameId, frame)
    return frame
  }

  function ownerOf(frameId: string | undefined): FrameState['shown'] {
    const frame = frames.get(frameId ?? '')
    return frame && (frame.shown ?? ownerOf(frame.parentId))
  }

  function mayLoad({ type, frameId, url }: PageRequest, reserved: Reserved): boolean {
    const frame = frames.get(frameId)
    if (type === 'Document' && frame?.allowed === requestAddress(url)) {
      if (frame.shown !== reserved) frame.waiting ??= []
      return true
    }
    return ownerOf(frameId) === reserved
  }

  /** A frame is on its way to the web, and must not take the rights of its present page along. */
  function onWebDocument(frameId: string): void {
    const frame = frames.get(frameId)
    if (frame?.parentId) frame.shown = 'web'
    else if (frame?.shown && frame.shown !== 'web') frame.waiting ??= []
  }

  function arrived(frame: FrameState): void {
    for (const goOn of frame.waiting ?? []) goOn()
    frame.waiting = undefined
  }

  function judge(request: PageRequest, reserved: Reserved): Verdict | Promise<Verdict> {
    const { url, type } = request
    if (!mayLoad(request, reserved)) return { action: type === 'Document' ? 'stay' : 'block' }
    if (reserved === 'standIn') return serveStandIn(request)
    if (reserved === 'local') return serveLocalFile(request)
    const provider = [...providers].find(([path]) => url.startsWith(ENGINE_ORIGIN + path))?.[1]
    // What comes from elsewhere must never be a page, or a script, of our origin.
    if (provider && PROVIDED_TYPES.includes(type)) return provider(request)
    return serve(url)
  }

  async function serveStandIn({ type, frameId, url }: PageRequest): Promise<Verdict> {
    if (type !== 'Document' || !(await mayStandIn?.(frameId, fromStandInAddress(url))))
      return { action: 'block' }
    const headers = { ...PAGE_HEADERS, 'Content-Type': 'text/html' }
    return { action: 'answer', status: 200, headers, body: Buffer.from('<!doctype html>') }
  }

  async function serve(url: string): Promise<Verdict> {
    const path = new URL(url).pathname
    // The engine asks for it by itself, and a refusal would stand among the failures of the tab's network log.
    if (path === '/favicon.ico') return { action: 'answer', status: 204, headers: {}, body: Buffer.alloc(0) }
    const file = SERVED.some(start => path.startsWith(start)) ? fileInside(appFolder, path) : undefined
    if (!file) return bad()
    try {
      const body = await readFile(file)
      const policy = writePolicy([...widened].find(([folder]) => url.startsWith(folder))?.[1])
      return {
        action: 'answer',
        status: 200,
        headers: { ...PAGE_HEADERS, 'Content-Security-Policy': policy, 'Content-Type': contentType(file) },
        body,
      }
    } catch {
      return { action: 'missing' }
    }
  }

  return {
    step(request) {
      const { url, type, frameId } = request
      const reserved = reservedFor(url)
      if (!reserved) {
        if (type !== 'Document') return undefined
        if (namesReservedHost(url)) return { action: 'stay' }
        onWebDocument(frameId)
        return undefined
      }
      const waiting = type === 'Document' ? undefined : frames.get(frameId)?.waiting
      if (!waiting) return judge(request, reserved)
      const hasArrived = new Promise<void>(goOn => waiting.push(goOn))
      return withinLimit(hasArrived, ARRIVAL_LIMIT).then(() => judge(request, reserved))
    },
    allow(frameId, engineAddress) {
      if (reservedFor(engineAddress)) stateOf(frameId).allowed = requestAddress(engineAddress)
    },
    committed(frameId, engineAddress) {
      const frame = stateOf(frameId)
      if (reservedFor(engineAddress) && frame.allowed === requestAddress(engineAddress))
        frame.allowed = undefined
      // An empty or made-up document belongs to whoever made it, and that can be the web page before it.
      const isParents = frame.parentId && !frame.shown && /^(about:|data:|blob:null)/.test(engineAddress)
      if (!isParents) frame.shown = reservedFor(engineAddress) ?? 'web'
      arrived(frame)
    },
    frameAdded(frameId, parentId) {
      stateOf(frameId).parentId = parentId
    },
    frameEnded(frameId) {
      arrived(stateOf(frameId))
      frames.delete(frameId)
    },
    provide: (path, provider) => void providers.set(path, provider),
    widenPolicy(page, sources) {
      widened.set(new URL('.', toEngineAddress(page)).href, sources)
    },
    onStandIn(answer) {
      mayStandIn = answer
    },
  }
}
