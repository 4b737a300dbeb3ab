import { setTimeout as sleep } from 'node:timers/promises'
import { isExtensionAddress } from '../../../ext/addresses.ts'
import { TAB_PARTITION } from '../../../messages/tabs/pages.ts'
import { swallow } from '../../../platform/debug.ts'
import {
  fromFramedAddress,
  isFramedAddress,
  toFramedAddress,
} from '../../../platform/extensions/shared/framedPages.ts'
import { idFromUrl } from '../../../platform/extensions/shared/wire.ts'
import { platform } from '../../../platform/index.ts'
import type { Initiator } from '../../../platform/pages/initiators.ts'
import type { PageView } from '../../../platform/pages/pageView.ts'
import type {
  PageRequest,
  PageResponse,
  ResponseVerdict,
  SignInAnswer,
  SignInQuestion,
  Verdict,
} from '../../../platform/requests.ts'
import { ENGINE_PDF_VIEWER } from '../../../platform/shared/origin.ts'
import { withinLimit } from '../../../platform/timeLimit.ts'
import { isSecret, isVisibleWebAddress } from '../api/access.ts'
import { frameIds, judgedAddress } from '../api/frames.ts'
import { tabs } from '../api/tabList.ts'
import { type Extension, extensions, perExtension } from '../extension.ts'
import { isNetworkingActive } from '../records.ts'
import { engine } from '../services.ts'
import { judgeOwnRequest } from './ownRequests.ts'
import { type Decision, listOf, type RequestDetails, SEND } from './request.ts'
import { readBody } from './requestBody.ts'
import { answerWith, serveFramed, serveResource } from './resources.ts'
import { changeHeaders } from './ruleActions.ts'
import { applyRules, hasRules, type RuleOutcome } from './rules.ts'
import { listenersFor, raise } from './webRequest.ts'

/** Extensions' place in the pipeline of requests. */

const TYPES: Partial<Record<PageRequest['type'], string>> = {
  Document: 'sub_frame',
  Stylesheet: 'stylesheet',
  Script: 'script',
  Image: 'image',
  Font: 'font',
  Media: 'media',
  XHR: 'xmlhttprequest',
  Fetch: 'xmlhttprequest',
  EventSource: 'xmlhttprequest',
  Ping: 'ping',
  CSPViolationReport: 'csp_report',
}
const AFTER_ANSWER = [
  'onHeadersReceived',
  'onResponseStarted',
  'onBeforeRedirect',
  'onCompleted',
  'onErrorOccurred',
]
const RULES_LIMIT = 5000
/** A new frame or window asks for its document a moment before we hear of it. */
const FIND_PAUSES = [1, 4, 15, 40, 100]

/** The frames whose document an extension's rule has freed from all its other rules. */
const freedFrames = perExtension(() => new WeakMap<PageView, Set<string>>())

/** While extensions start, the documents of tabs wait for them. */
let starting: Promise<unknown> | undefined

export function holdDocumentsUntil(started: Promise<unknown>): void {
  starting = started.finally(() => {
    starting = undefined
  })
}

/** The address of the document that asks. */
function askerOf({ frameId, type }: PageRequest, { page, pageUrl }: Initiator): string {
  const frames = page?.live?.frames
  const parentId = frames?.parentOf(frameId)
  if (!page || parentId === undefined) return pageUrl ?? ''
  const document = (type !== 'Document' && frames?.byId(frameId)) || frames?.byId(parentId)
  return document ? judgedAddress(page, document) : (pageUrl ?? '')
}

function detailsOf(request: PageRequest, initiator: Initiator): RequestDetails {
  const { page, type, isTopDocument } = initiator
  const asker = askerOf(request, initiator)
  // The user's own way to another site is not the doing of the page that is left.
  const isAsked = isVisibleWebAddress(asker) && (!isTopDocument || request.headers.Referer !== undefined)
  return {
    requestId: request.id,
    url: request.url,
    method: request.method,
    type: isTopDocument ? 'main_frame' : (TYPES[type] ?? 'other'),
    tabId: page?.id ?? -1,
    ...(page ? frameIds(page, request.frameId) : { frameId: -1, parentFrameId: -1 }),
    initiator: isAsked ? new URL(asker).origin : undefined,
  }
}

async function outcomeOfRules(ext: Extension, details: RequestDetails, frameId: string, page?: PageView) {
  const freed = (page && freedFrames(ext).get(page)) || new Set<string>()
  const isDocument = details.type.endsWith('_frame')
  if (isDocument) freed.delete(frameId)
  for (let id: string | undefined = frameId; id; id = page?.live?.frames.parentOf(id))
    if (freed.has(id)) return {}
  const outcome: RuleOutcome = (await withinLimit(applyRules(ext, details), RULES_LIMIT).catch(swallow)) ?? {}
  if (page && isDocument && outcome.allowsFrame) freedFrames(ext).set(page, freed.add(frameId))
  return outcome
}

/** The engine follows no redirect to data or to an extension's file: they are given as the answer. */
async function carryOut(
  { cancel, redirectUrl, by }: Decision,
  details: RequestDetails,
): Promise<Verdict | undefined> {
  if (cancel) {
    raise('onErrorOccurred', details, { error: 'net::ERR_BLOCKED_BY_CLIENT', fromCache: false })
    return { action: 'block' }
  }
  if (!redirectUrl || !by || redirectUrl === details.url) return undefined
  if (isVisibleWebAddress(redirectUrl)) return { action: 'redirect', url: redirectUrl }
  const page = tabs.get(details.tabId)?.page
  if (redirectUrl.startsWith(by.url) && details.type === 'main_frame' && page) {
    setImmediate(() => page.load(redirectUrl))
    return { action: 'stay' }
  }
  if (redirectUrl.startsWith(by.url) && details.type === 'sub_frame')
    return { action: 'redirect', url: toFramedAddress(redirectUrl) }
  if (redirectUrl.startsWith(by.url)) return serveResource(by, redirectUrl, details.initiator)
  const data = redirectUrl.startsWith('data:') && (await fetch(redirectUrl).catch(swallow))
  if (!data) return { action: 'block' }
  return answerWith(data.headers.get('content-type') ?? '', Buffer.from(await data.arrayBuffer()))
}

async function judgeResponse(
  details: RequestDetails,
  response: PageResponse,
  changes: Record<string, unknown>[],
): Promise<ResponseVerdict | undefined> {
  if ('error' in response) {
    const error = `net::ERR${response.error.replace(/[A-Z]/g, '_$&').toUpperCase()}`
    raise('onErrorOccurred', details, { error, fromCache: false })
    return undefined
  }
  const { status, statusText } = response
  const about = {
    statusCode: status,
    statusLine: `HTTP/1.1 ${status} ${statusText}`.trim(),
    fromCache: false,
  }
  const byRules = changeHeaders(response.headers, changes, false)
  const {
    cancel,
    redirectUrl,
    headers = byRules,
  } = await raise('onHeadersReceived', details, about, { responseHeaders: byRules })
  if (cancel) return { action: 'block' }
  if (redirectUrl && isVisibleWebAddress(redirectUrl)) return { action: 'redirect', url: redirectUrl }
  const next = status >= 300 && status < 400 && headers.find(({ name }) => /^location$/i.test(name))?.value
  const told =
    next && URL.canParse(next, details.url)
      ? { ...about, redirectUrl: new URL(next, details.url).href }
      : about
  for (const stage of next ? ['onBeforeRedirect'] : ['onResponseStarted', 'onCompleted']) {
    raise(stage, details, told, { responseHeaders: headers })
  }
  return headers === response.headers ? undefined : { action: 'headers', headers }
}

async function bodyFor(request: PageRequest, details: RequestDetails) {
  if (!request.body) return {}
  const isWanted = listenersFor('onBeforeRequest', details).some(({ extra }) => extra.includes('requestBody'))
  return isWanted ? { requestBody: await readBody(request) } : {}
}

async function filter(request: PageRequest, initiator: Initiator): Promise<Verdict> {
  const details = detailsOf(request, initiator)
  const withRules = [...extensions.values()].filter(hasRules)
  const outcomes: RuleOutcome[] = await Promise.all(
    withRules.map(ext => outcomeOfRules(ext, details, request.frameId, initiator.page)),
  )
  const byRules = outcomes.find(({ cancel }) => cancel) ?? outcomes.find(({ redirectUrl }) => redirectUrl)
  const verdict =
    (byRules && (await carryOut(byRules, details))) ??
    (await carryOut(await raise('onBeforeRequest', details, {}, await bodyFor(request, details)), details))
  if (verdict) return verdict

  const asked = listOf(request.headers)
  const ruled = changeHeaders(
    asked,
    outcomes.flatMap(({ requestHeaders = [] }) => requestHeaders),
    true,
  )
  const { cancel, headers = ruled } = await raise(
    'onBeforeSendHeaders',
    details,
    {},
    {
      requestHeaders: ruled,
    },
  )
  if (cancel) return { action: 'block' }
  raise('onSendHeaders', details, {}, { requestHeaders: headers })
  const changes = outcomes.flatMap(({ responseHeaders = [] }) => responseHeaders)
  const wantsAnswer =
    changes.length > 0 || AFTER_ANSWER.some(stage => listenersFor(stage, details).length > 0)
  return {
    action: 'send',
    headers: headers === asked ? undefined : headers,
    onResponse: wantsAnswer ? response => judgeResponse(details, response, changes) : undefined,
  }
}

async function serveToPage(request: PageRequest, initiator: Initiator): Promise<Verdict> {
  const details = { ...detailsOf(request, initiator), url: fromFramedAddress(request.url) }
  const ext = extensions.get(idFromUrl(details.url) ?? '')
  if (!ext || !tabs.has(details.tabId) || initiator.isTopDocument) return { action: 'block' }
  // An extension may guard its files against pages that only want to find it.
  if (details.initiator && (await raise('onBeforeRequest', details)).cancel) return { action: 'block' }
  if (isFramedAddress(request.url)) return serveFramed(ext, request, details.initiator)
  return details.initiator ? serveResource(ext, request.url, details.initiator) : { action: 'block' }
}

/** Nothing for the browser's own requests. */
async function findInitiator(request: PageRequest): Promise<Initiator> {
  for (const pause of FIND_PAUSES) {
    const initiator = platform.pages.initiatorOf(request)
    const { page, partition } = initiator
    const isNew = page
      ? page.live?.isAdopted && partition === TAB_PARTITION && !tabs.has(page.id)
      : request.type === 'Document'
    if (!isNew) return initiator
    await sleep(pause)
  }
  return platform.pages.initiatorOf(request)
}

/** Nothing for a request that is none of the extensions' business. */
async function findAsker(request: PageRequest): Promise<Initiator | undefined> {
  const initiator = await findInitiator(request)
  const { page, partition, pageUrl = '', isTopDocument } = initiator
  if (partition !== TAB_PARTITION || (page && !tabs.has(page.id))) return undefined
  // The browser makes its own requests in a worker too.
  if (!page && !isVisibleWebAddress(pageUrl)) return undefined
  return isVisibleWebAddress(request.url) && (isTopDocument || !isSecret(pageUrl)) ? initiator : undefined
}

async function judgeForTab(request: PageRequest): Promise<Verdict | undefined> {
  const initiator = await findAsker(request)
  if (!initiator) return undefined
  await starting
  await tabs.get(initiator.page?.id ?? 0)?.announcing
  return isNetworkingActive ? filter(request, initiator) : undefined
}

/** An extension may know the name and password that a site or proxy wants. */
export async function answerSignIn(question: SignInQuestion): Promise<SignInAnswer> {
  const { origin, scheme, realm, isProxy, request } = question
  const initiator = isNetworkingActive && (await findAsker(request))
  if (!initiator) return undefined
  const { hostname: host, port, protocol } = new URL(origin)
  const { cancel, authCredentials } = await raise('onAuthRequired', detailsOf(request, initiator), {
    scheme: scheme.toLowerCase(),
    realm,
    isProxy,
    challenger: { host, port: Number(port) || (protocol === 'https:' ? 443 : 80) },
    statusCode: isProxy ? 407 : 401,
    statusLine: isProxy ? 'HTTP/1.1 407 Proxy Authentication Required' : 'HTTP/1.1 401 Unauthorized',
  })
  return cancel ? 'refused' : authCredentials
}

export function judgeRequest(request: PageRequest): Verdict | undefined | Promise<Verdict | undefined> {
  const owner = engine.contexts.ownerOf(request.frameId)
  if (owner) return judgeOwnRequest(extensions.get(owner), request)
  if (request.url.startsWith(ENGINE_PDF_VIEWER)) return undefined
  if (isExtensionAddress(request.url) || isFramedAddress(request.url)) {
    const initiator = platform.pages.initiatorOf(request)
    if (initiator.page) return serveToPage(request, initiator)
    return isFramedAddress(request.url) ? { action: 'block' } : SEND
  }
  return isNetworkingActive || (starting && request.type === 'Document') ? judgeForTab(request) : undefined
}
