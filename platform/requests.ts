import type { Protocol } from 'devtools-protocol'
import { swallow } from './debug.ts'
import type { Engine } from './engine/engine.ts'
import { offerOnLoopback } from './loopback.ts'
import { chainOf, changeResponse, responseOf, takeOffer, targetOf } from './responses.ts'

export interface PageRequest {
  /** The same through all redirects. */
  readonly id: string
  readonly url: string
  readonly method: string
  readonly headers: Readonly<Record<string, string>>
  readonly type: Protocol.Network.ResourceType
  /** The frame that asks; for the top frame of a tab it is the id of the tab's page. */
  readonly frameId: string
  /** What it carries, in pieces as base64. A piece without bytes is a file. */
  readonly body?: readonly { bytes?: string }[]
}

export interface Answer {
  status: number
  headers: Record<string, string>
  body: Buffer
}
/** In their order; a name may come more than once. */
export type HeaderList = { name: string; value: string }[]

/** The head of a server's answer, or why there is none. */
export type PageResponse = { status: number; statusText: string; headers: HeaderList } | { error: string }

export type ResponseVerdict =
  { action: 'block' } | { action: 'redirect'; url: string } | { action: 'headers'; headers: HeaderList }

export type ResponseStep = (response: PageResponse) => Promise<ResponseVerdict | undefined>

export type Verdict =
  | { action: 'block' }
  /** There is no such file. */
  | { action: 'missing' }
  /** For a page's own document: nothing loads, and the tab stays on the page that it shows. */
  | { action: 'stay' }
  /**
   * A document goes to this address in the open, also one that a service worker asks for, if the step says that it is
   * one. For all else the page never learns of it.
   */
  | { action: 'redirect'; url: string; isDocument?: boolean }
  /** A page that `isLocal` may call the servers of this computer. */
  | ({ action: 'answer'; isLocal?: boolean } & Answer)
  /** Goes on with these headers in place of the ones of the same name; the steps that follow see them. */
  | { action: 'headers'; headers: Record<string, string> }
  /** Likewise goes on to this address, of which the page never learns. */
  | { action: 'address'; url: string }
  /** Leaves without the steps that follow, if wanted with just these headers and with a look at the answer. */
  | { action: 'send'; headers?: HeaderList; onResponse?: ResponseStep }

/** Judges a request, or lets it pass by answering nothing. All pages wait while it thinks. */
export type RequestStep = (request: PageRequest) => Verdict | undefined | Promise<Verdict | undefined>

/** The steps in the order in which they see a request. */
const ORDER = [
  'testServices',
  'fences',
  'leaving',
  'internalPages',
  'newWindows',
  'initiators',
  'extensions',
  'filter',
  'userAgent',
] as const
export type StepName = (typeof ORDER)[number]

export interface SignInQuestion {
  /** The site or proxy that asks, such as "https://example.com". */
  origin: string
  scheme: string
  realm: string
  isProxy: boolean
  request: PageRequest
}
/** With "refused" nobody else is asked. */
export type SignInAnswer = { username: string; password: string } | 'refused' | undefined
export type SignIn = (question: SignInQuestion) => Promise<SignInAnswer>

/** What comes in place of a document that can't be had: another address, or for "stay" the page that is there. */
export type FailureVerdict = { action: 'stay' } | { action: 'redirect'; url: string }
/** The reason is the engine's short name for it, such as "ConnectionRefused", or "Failed" for all that have none. */
type JudgeFailure = (
  request: PageRequest,
  reason: Protocol.Network.ErrorReason,
) => FailureVerdict | undefined | Promise<FailureVerdict | undefined>
type MayFollow = (url: string, frameId: string) => boolean
type HeadersOf = (headers: HeaderList, frameId: string, networkId?: string) => HeaderList | undefined

export interface RequestPipeline {
  /**
   * Call it before the first page that is to be judged. The first window loads before, as its own files need no
   * judgement and come sooner without.
   */
  start(): void
  /**
   * The step sees the documents of all frames and, beyond them, the requests for these addresses (`*` stands for any
   * text). All others pass without the detour through this process, which costs each half a millisecond. Gives what
   * takes the step out again.
   */
  use(name: StepName, step: RequestStep, addresses?: readonly string[]): () => void
  /**
   * Asked when a site or proxy wants a name and password, the newest listener first; without an answer from any the
   * site's own refusal is shown.
   */
  onSignIn(signIn: SignIn): void
  /** Asked when a frame's document can't be had. */
  onFailure(judge: JudgeFailure): void
  /** Asked when a server sends a frame on to another address; after a "no" the frame stays on its page. */
  onRedirect(mayFollow: MayFollow): void
  /**
   * Each is asked in turn for the headers that a frame's document is to have in place of those that it would have, and
   * if it `seesRedirects` also for those of an answer that sends the frame on.
   */
  onDocument(headersOf: HeadersOf, seesRedirects?: boolean): void
}

const MAX_AWAITED = 2000

const entries = (headers: Record<string, string>) =>
  Object.entries(headers).map(([name, value]) => ({ name, value }))

const requestOf = ({
  requestId,
  request: { url, method, headers, postDataEntries: body },
  resourceType: type,
  frameId,
}: Protocol.Fetch.RequestPausedEvent | Protocol.Fetch.AuthRequiredEvent): PageRequest => ({
  id: chainOf(requestId),
  url,
  method,
  headers,
  type,
  frameId,
  body,
})

function withHeaders(request: PageRequest, changed: Record<string, string>): PageRequest {
  const replaced = new Set(Object.keys(changed).map(name => name.toLowerCase()))
  const kept = Object.entries(request.headers).filter(([name]) => !replaced.has(name.toLowerCase()))
  return { ...request, headers: { ...Object.fromEntries(kept), ...changed } }
}

/**
 * The one place where requests of tab pages are judged, service workers included. It takes hold only in documents
 * loaded after it, so it is made before the first tab.
 */
export function createRequestPipeline(engine: Engine): RequestPipeline {
  const steps = new Map<StepName, RequestStep>()
  const addresses = new Map<StepName | 'signIn', readonly string[]>()
  const responseSteps = new Map<string, ResponseStep>()
  let ordered: RequestStep[] = []
  const signIns: SignIn[] = []
  let judgeFailure: JudgeFailure = () => undefined
  let mayFollow: MayFollow = () => true
  const documentSteps: { headersOf: HeadersOf; seesRedirects: boolean }[] = []
  let isStarted = false

  async function judge(request: PageRequest): Promise<{ verdict?: Verdict; request: PageRequest }> {
    let current = request
    for (const step of ordered) {
      const answer = step(current)
      // Nearly every step answers at once; waiting for a promise costs each request a turn of the loop.
      const verdict = answer instanceof Promise ? await answer : answer
      if (verdict?.action === 'headers') current = withHeaders(current, verdict.headers)
      else if (verdict?.action === 'address') current = { ...current, url: verdict.url }
      else if (verdict) return { verdict, request: current }
    }
    return { request: current }
  }

  async function onAnswered(paused: Protocol.Fetch.RequestPausedEvent): Promise<void> {
    const { requestId, frameId, responseStatusCode = 0, responseHeaders = [], responseErrorReason } = paused
    const isDocument = paused.resourceType === 'Document' && responseStatusCode > 0
    const step = responseSteps.get(requestId)
    responseSteps.delete(requestId)
    const target = targetOf(paused)
    const failure =
      paused.resourceType === 'Document' && responseErrorReason
        ? await judgeFailure(requestOf(paused), responseErrorReason)
        : undefined
    if (failure?.action === 'stay' || (target && !mayFollow(target, frameId))) {
      return engine.browser.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
    }
    let verdict = (step && (await step(responseOf(paused)))) ?? failure
    if (isDocument && (!verdict || verdict.action === 'headers')) {
      const given = verdict?.headers ?? responseHeaders
      let headers = given
      for (const { headersOf, seesRedirects } of documentSteps)
        if (!target || seesRedirects) headers = headersOf(headers, frameId, paused.networkId) ?? headers
      if (headers !== given) verdict = { action: 'headers', headers }
    }
    if (verdict) await changeResponse(engine.browser, paused, verdict)
    else engine.browser.tell('Fetch.continueRequest', { requestId })
  }

  async function onPaused(paused: Protocol.Fetch.RequestPausedEvent): Promise<void> {
    if (paused.responseStatusCode || paused.responseErrorReason) return onAnswered(paused)
    const { browser } = engine
    const { requestId } = paused
    const offer = takeOffer(paused)
    if (offer)
      return browser.tell('Fetch.continueRequest', { requestId, url: offer, interceptResponse: false })
    const asked = requestOf(paused)
    const { verdict, request } = await judge(asked)
    switch (verdict?.action) {
      case undefined:
        browser.tell('Fetch.continueRequest', {
          requestId,
          url: request.url === asked.url ? undefined : request.url,
          headers: request.headers === asked.headers ? undefined : entries(request.headers),
        })
        break
      case 'send': {
        const { headers, onResponse } = verdict
        if (onResponse) responseSteps.set(requestId, onResponse)
        // Of a request that its page gives up nothing more is heard.
        if (responseSteps.size > MAX_AWAITED) responseSteps.delete(responseSteps.keys().next().value!)
        browser.tell('Fetch.continueRequest', { requestId, headers, interceptResponse: onResponse && true })
        break
      }
      case 'block':
        browser.tell('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' })
        break
      case 'missing':
        browser.tell('Fetch.failRequest', { requestId, errorReason: 'Failed' })
        break
      case 'stay':
        browser.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
        break
      case 'redirect':
        // A real redirect would fail a fetch from another site that sends cookies or needs a preflight.
        if (asked.type !== 'Document' && !verdict.isDocument) {
          browser.tell('Fetch.continueRequest', { requestId, url: verdict.url })
          break
        }
        browser.tell('Fetch.fulfillRequest', {
          requestId,
          responseCode: 307,
          responseHeaders: entries({ Location: verdict.url }),
        })
        break
      case 'answer':
        if (verdict.isLocal) {
          browser.tell('Fetch.continueRequest', { requestId, url: await offerOnLoopback(verdict) })
          break
        }
        browser.tell('Fetch.fulfillRequest', {
          requestId,
          responseCode: verdict.status,
          responseHeaders: entries(verdict.headers),
          body: verdict.body.toString('base64'),
        })
        break
    }
  }

  async function onAuthRequired(event: Protocol.Fetch.AuthRequiredEvent): Promise<void> {
    const { authChallenge, requestId } = event
    const { origin, scheme, realm, source } = authChallenge
    const question = { origin, scheme, realm, isProxy: source === 'Proxy', request: requestOf(event) }
    let answer: SignInAnswer
    for (const signIn of signIns) answer ??= await signIn(question).catch(swallow)
    engine.browser.tell('Fetch.continueWithAuth', {
      requestId,
      authChallengeResponse:
        answer && answer !== 'refused'
          ? { response: 'ProvideCredentials', ...answer }
          : { response: 'CancelAuth' },
    })
  }

  function listen(): void {
    const { browser } = engine
    browser.on('Fetch.requestPaused', event => {
      onPaused(event).catch(error => {
        console.error(`The request for ${event.request.url} could not be judged:`, error)
        browser.tell('Fetch.failRequest', { requestId: event.requestId, errorReason: 'Failed' })
      })
    })
    browser.on('Fetch.authRequired', onAuthRequired)
    watch()
  }

  /** Takes hold in documents loaded from now on, so steps join before the first tab. */
  function watch(): void {
    if (!isStarted) return
    const patterns = [
      { urlPattern: '*', resourceType: 'Document' as const },
      { urlPattern: '*', resourceType: 'Document' as const, requestStage: 'Response' as const },
      ...Array.from(new Set([...addresses.values()].flat()), urlPattern => ({ urlPattern })),
    ]
    engine.browser
      .send('Fetch.enable', { patterns, handleAuthRequests: true })
      .catch(error => console.error('Requests are not judged:', error))
  }

  listen()
  engine.on('restarted', listen)

  return {
    start() {
      if (isStarted) return
      isStarted = true
      watch()
    },
    use(name, step, wanted = []) {
      function renew(): void {
        ordered = ORDER.flatMap(each => steps.get(each) ?? [])
        if (wanted.length > 0) watch()
      }
      steps.set(name, step)
      addresses.set(name, wanted)
      renew()
      return () => {
        steps.delete(name)
        addresses.delete(name)
        renew()
      }
    },
    onSignIn(answer) {
      signIns.unshift(answer)
      // The engine asks only for requests that have passed here.
      addresses.set('signIn', ['*'])
      watch()
    },
    onFailure(judge) {
      judgeFailure = judge
    },
    onRedirect(answer) {
      mayFollow = answer
    },
    onDocument(headersOf, seesRedirects = false) {
      documentSteps.push({ headersOf, seesRedirects })
    },
  }
}
