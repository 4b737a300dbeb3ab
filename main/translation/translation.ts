import { links } from '../../localization/links.ts'
import { isRecord } from '../../messages/define.ts'
import { MODEL_SERVER, type TranslationRequest } from '../../messages/translation.ts'
import { swallow } from '../../platform/debug.ts'
import { platform } from '../../platform/index.ts'
import type { FrameSender, PageView } from '../../platform/pages/pageView.ts'
import type { PageRequest, Verdict } from '../../platform/requests.ts'
import { handle } from '../../platform/router.ts'
import { getView } from '../tabs/viewManager.ts'
import { requestResource } from '../util/resources.ts'
import { isUnsetAddress, serviceAddress } from '../util/serviceAddress.ts'

const SERVICE_PAGE = 'zuli://app/pages/translateService/index.html'
/** After the last request. Also ends a service that never gets ready. */
const SESSION_LIFE = 30_000
/** A file travels to the service in one message. A load that outlives its session fills the cache for the next. */
const MODEL_LIMITS = { size: 64 * 2 ** 20, time: 600_000 }

interface Session {
  page: PageView
  /** The document that is translated. */
  frameId: number
  lang: string
  timer: NodeJS.Timeout
  /** The hidden page that translates, once it is asked for. */
  service?: PageView
  isOpened: boolean
  isReady: boolean
  /** A page has one request under way at a time. */
  waiting?: TranslationRequest
}

const modelServer = serviceAddress(process.env.CORVELLA_TEST_MODEL_SERVER ?? links.translationModels)
const sessions = new Map<number, Session>()
let lastSession = 0

function end(number: number): void {
  const session = sessions.get(number)
  if (!session) return
  sessions.delete(number)
  clearTimeout(session.timer)
  session.service?.close()
  session.page.sendToFrame(session.frameId, 'translationEnded', number).catch(swallow)
}

async function translatePage(page: PageView | undefined, lang: string): Promise<void> {
  const frameId = page?.documentId
  if (!page || frameId === undefined) return
  const session = ++lastSession
  const timer = setTimeout(end, SESSION_LIFE, session).unref()
  sessions.set(session, { page, frameId, lang, timer, isOpened: false, isReady: false })
  await page.sendToFrame(frameId, 'translate-page', { session, lang })
}

/** The session that a web page names, if it is that very document's. */
function sessionOf(number: unknown, { page, frameId }: FrameSender): Session | undefined {
  const session = sessions.get(number as number)
  return session?.page === page && session.frameId === frameId ? session : undefined
}

const servedBy = (service: PageView) => [...sessions].find(([, session]) => session.service === service)

async function runService(number: number, session: Session): Promise<void> {
  if (!modelServer || isUnsetAddress(modelServer)) return
  await platform.pages.withHiddenPage(session.page.partition, async service => {
    session.service = service
    const isClosed = new Promise<void>(resolve => service.once('destroyed', resolve))
    service.once('render-process-gone', () => end(number))
    await service.load(SERVICE_PAGE)
    await isClosed
  })
}

/** As the browser's own request: without cookies, and also from a server on this computer, which no page may call. */
async function fromModelServer(request: PageRequest): Promise<Verdict> {
  if (!modelServer) return { action: 'block' }
  const url = `${modelServer.href.replace(/\/$/, '')}/${new URL(request.url).pathname.slice(MODEL_SERVER.length)}`
  const answer = await requestResource(url, MODEL_LIMITS).catch(swallow)
  if (!answer) return { action: 'missing' }
  return { action: 'answer', status: answer.status, headers: {}, body: answer.body }
}

function passOn(session: Session): void {
  if (!session.isReady || !session.waiting) return
  session.service?.send('translation-request', session.waiting).catch(swallow)
  session.waiting = undefined
}

const isTexts = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every(text => typeof text === 'string')

/** Carries a page's texts to a hidden page that translates them on this computer, and the answers back. */
export function initialize(): void {
  platform.internalPages.widenPolicy(SERVICE_PAGE, { 'script-src': "'wasm-unsafe-eval'" })
  platform.internalPages.provide(MODEL_SERVER, fromModelServer)

  handle('translatePage', ({ tabId, lang }) => translatePage(getView(tabId), lang))
  handle('page-translation-session-create', async (number, sender) => {
    const session = sessionOf(number, sender)
    if (!session || session.isOpened) return
    session.isOpened = true
    await runService(number, session).finally(() => end(number))
  })
  handle('translation-request', (request, sender) => {
    const session = isRecord(request) && isTexts(request.query) && sessionOf(request.session, sender)
    if (!session) return
    session.timer.refresh()
    session.waiting = { session: request.session, query: request.query, lang: session.lang }
    passOn(session)
  })
  handle('translationServiceStarted', (isReady, { page }) => {
    const [number, session] = servedBy(page) ?? []
    if (!number || !session) return
    session.isReady = isReady
    if (isReady) passOn(session)
    else end(number)
  })
  handle('translation-response', async (response, { page }) => {
    const [, session] = servedBy(page) ?? []
    await session?.page.sendToFrame(session.frameId, 'translation-response', response)
  })
}
