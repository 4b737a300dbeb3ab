import type { Protocol } from 'devtools-protocol'
import { withoutFragment } from '../addresses.ts'
import type { Engine } from '../engine/engine.ts'
import type { Session } from '../protocol/session.ts'
import type { PageRequest } from '../requests.ts'
import type { PageView } from './pageView.ts'

/** On whose behalf a request is made. The engine itself names only a frame or a worker. */
export interface Initiator {
  /** Absent for a worker that serves several pages, and for a frame that is too new to be known. */
  page?: PageView
  /** Absent where it can't be told: the engine does not say to which one a worker belongs. */
  partition?: string
  /** The page in the tab, also for its frames; for a navigation the page that is left; for a worker its script. */
  pageUrl?: string
  /** What the request is for. The engine calls all that a service worker passes on "XHR". */
  type: PageRequest['type']
  /** The request is for the page of a tab itself. */
  isTopDocument: boolean
}

export interface Initiators {
  /** Must see every request. */
  note(request: PageRequest): undefined
  of(request: PageRequest): Initiator
  /** Whether the page has asked for the address with what a form sends. The address alone may bring another page. */
  wasPosted(page: PageView, url?: string): boolean
  /** When the page's scripts last sent something to each origin, in ms since 1970. */
  sendings(page: PageView): Iterable<[origin: string, time: number]>
  /** Whether the user has brought about what comes from there: the page's next document, or what it asks for now. */
  isUsersDoing(page: PageView, url: string): boolean
  /** Must see every session of a page. */
  watch(session: Session): void
  /** Whether a form was ever sent there, or is about to be. A load that begins may then send it. */
  mayBePosted(url: string): boolean
}

/** The kinds of target that pages have beside their frames. */
export const WORKER_TYPES = ['service_worker', 'shared_worker']

const ACCEPTED: [start: string, type: PageRequest['type']][] = [
  ['image/', 'Image'],
  ['text/css', 'Stylesheet'],
  ['text/html,application/xhtml+xml', 'Document'],
]

const SENDS = /^(?:POST|PUT|PATCH)$/

const originOf = (url: string | undefined) => (url && URL.canParse(url) ? new URL(url).origin : undefined)

/** Make it before targets are discovered. */
export function trackInitiators(
  engine: Engine,
  pages: ReadonlySet<PageView>,
  withFrame: (frameId: string) => PageView | undefined,
): Initiators {
  const workers = new Map<string, string>()
  /** Every top frame, with the document that it asked for last. */
  const topFrames = new Map<string, PageRequest | undefined>()
  /** Where forms were sent. True for an address that a service worker has asked for last, and with a form. */
  const posted = new Map<string, boolean>()
  /** The next documents that the user has asked for, with the one that was shown then. Their servers can take long. */
  const usersLoads = new WeakMap<PageView, { request: PageRequest; shown: number | undefined }[]>()
  const sent = new WeakMap<PageView, Map<string, number>>()
  /** Pages whose next document is on its way, with the address that they showed then. */
  const leaving = new WeakMap<PageView, string>()

  function onTarget({ targetInfo: { targetId, type, url } }: Protocol.Target.TargetCreatedEvent): void {
    if (WORKER_TYPES.includes(type)) workers.set(targetId, url)
    else if (!topFrames.has(targetId)) topFrames.set(targetId, undefined)
  }

  function start(): void {
    workers.clear()
    topFrames.clear()
    posted.clear()
    engine.browser.on('Target.targetCreated', onTarget)
    engine.browser.on('Target.targetInfoChanged', onTarget)
    engine.browser.on('Target.targetDestroyed', ({ targetId }) => {
      workers.delete(targetId)
      topFrames.delete(targetId)
    })
  }

  const awaitedIn = (page: PageView) =>
    usersLoads.get(page)?.filter(({ shown }) => shown === page.documentId) ?? []

  function ofWorker({ url, type: named, headers }: PageRequest, script: string): Initiator {
    const origin = originOf(script)
    const type = ACCEPTED.find(([start]) => headers.Accept?.startsWith(start))?.[1] ?? named
    return {
      pageUrl: script,
      type,
      isTopDocument: type === 'Document' && originOf(url) === origin,
      get partition() {
        const [first, ...others] = [...pages].filter(page => originOf(page.url) === origin)
        return others.every(page => page.partition === first?.partition) ? first?.partition : undefined
      },
    }
  }

  function noteSending({ frameId, url }: PageRequest, script: string | undefined): void {
    const origin = originOf(script)
    const senders = origin ? [...pages].filter(page => originOf(page.url) === origin) : [withFrame(frameId)]
    for (const page of senders) {
      if (page) sent.set(page, (sent.get(page) ?? new Map()).set(originOf(url), Date.now()))
    }
  }

  /** A document asks for its first files before the engine tells that it is there. */
  function askingPage({ frameId, headers }: PageRequest, page: PageView | undefined): string | undefined {
    const asked = topFrames.get(frameId)?.url
    if (!page) return asked ?? headers.Referer
    const { url } = page
    const mayBeNext = asked !== undefined && leaving.get(page) === url
    return mayBeNext && originOf(headers.Referer) !== originOf(url) ? asked : url
  }

  start()
  engine.on('restarted', start)

  return {
    note(request) {
      const { frameId, url, method } = request
      const script = workers.get(frameId)
      const isOfWorker = script !== undefined
      const { type } = isOfWorker ? ofWorker(request, script) : request
      if (type !== 'Document') {
        if (SENDS.test(method) && (type === 'Fetch' || type === 'XHR')) noteSending(request, script)
        return
      }
      const isForm = method === 'POST'
      if (isForm || posted.has(url)) posted.set(url, isForm && isOfWorker)
      if (!topFrames.has(frameId)) return
      topFrames.set(frameId, request)
      const page = withFrame(frameId)
      if (!page) return
      // A redirect is a request of its own.
      const before = awaitedIn(page)
      const others = before.filter(load => load.request.id !== request.id)
      const isUsers = page.isInUse || others.length < before.length
      usersLoads.set(page, isUsers ? [...others, { request, shown: page.documentId }] : [])
      // A download or an empty answer leaves the page where it is.
      if (!leaving.has(page)) page.once('did-stop-loading', () => leaving.delete(page))
      leaving.set(page, page.url)
    },

    watch(session) {
      session.on('Page.frameRequestedNavigation', ({ reason, url }) => {
        const address = withoutFragment(url)
        if (reason === 'formSubmissionPost' && !posted.has(address)) posted.set(address, false)
      })
    },

    wasPosted(page, url = page.url) {
      const asked = topFrames.get(page.live?.guest.targetId ?? '')
      const address = withoutFragment(url)
      // What a service worker answers leaves the request before it here.
      const isOwn = asked?.method === 'POST' && asked.url === address
      return isOwn || posted.get(address) === true
    },

    sendings: page => sent.get(page) ?? [],

    isUsersDoing(page, url) {
      const loads = awaitedIn(page)
      const others = loads.filter(({ request }) => request.url !== withoutFragment(url))
      // One click brings one file.
      usersLoads.set(page, others)
      return others.length < loads.length || page.isInUse
    },

    mayBePosted: url => posted.has(withoutFragment(url)),

    of(request) {
      const { frameId, type } = request
      const script = workers.get(frameId)
      if (script !== undefined) return ofWorker(request, script)
      const page = withFrame(frameId)
      const isTopDocument = type === 'Document' && topFrames.has(frameId)
      const pageUrl = isTopDocument ? page?.url : askingPage(request, page)
      return { page, partition: page?.partition, pageUrl, type, isTopDocument }
    },
  }
}
