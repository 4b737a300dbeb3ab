import { validateHeaderName, validateHeaderValue } from 'node:http'
import type { Protocol } from 'devtools-protocol'
import { offerOnLoopback } from './loopback.ts'
import type { Session } from './protocol/session.ts'
import type { HeaderList, PageResponse, ResponseVerdict } from './requests.ts'

type Paused = Protocol.Fetch.RequestPausedEvent

const POLICY = /^(?:content-security|cross-origin-embedder)-policy$/i
/** The engine shows what comes with any other status, also where it names an address to go to. */
const REDIRECTS = [301, 302, 303, 307, 308]
/** They describe the body as it travelled, and we hand over the decoded one. */
const OF_TRANSPORT = /^(?:content-encoding|content-length|transfer-encoding|trailer)$/i
/** Names that lead to this computer whatever a name server says. */
const THIS_COMPUTER = /^(?:(?:.+\.)?localhost|127\.[\d.]+|\[::1\])$/

/** Where the changed documents of this computer's servers are, by the requests that come back for them. */
const offers = new Map<string, string>()

/** The same for a request through all redirects: what follows the point counts the times that it was paused. */
export const chainOf = (requestId: string): string => requestId.replace(/\.\d+$/, '')

export const headerOf = (headers: HeaderList, name: string): string | undefined =>
  headers.find(header => header.name.toLowerCase() === name)?.value

/** Where an answer redirects to, if it does. */
export const redirectOf = ({ responseStatusCode = 0, responseHeaders = [] }: Paused): string | undefined =>
  REDIRECTS.includes(responseStatusCode) ? headerOf(responseHeaders, 'location') : undefined

/** The same as a whole address; nothing for one that leads nowhere. */
export function targetOf(paused: Paused): string | undefined {
  const location = redirectOf(paused)
  const { url } = paused.request
  return location !== undefined && URL.canParse(location, url) ? new URL(location, url).href : undefined
}

export function responseOf(paused: Paused): PageResponse {
  const {
    responseErrorReason,
    responseStatusCode = 0,
    responseStatusText = '',
    responseHeaders = [],
  } = paused
  if (responseErrorReason) return { error: responseErrorReason }
  return { status: responseStatusCode, statusText: responseStatusText, headers: responseHeaders }
}

const policyOf = (headers: HeaderList = []) =>
  headers.flatMap(({ name, value }) => (POLICY.test(name) ? [value] : [])).join()

/** A header as our server can send it. Cookies would be kept for that server, and come with the redirect. */
function sendable({ name, value }: HeaderList[number]): string[] {
  const bytes = Buffer.from(value).toString('latin1')
  try {
    validateHeaderName(name)
    validateHeaderValue(name, bytes)
  } catch {
    return []
  }
  return name.toLowerCase() === 'set-cookie' ? [] : [name, bytes]
}

export async function changeResponse(
  browser: Session,
  paused: Paused,
  verdict: ResponseVerdict,
): Promise<void> {
  const { requestId, resourceType, responseStatusCode: responseCode = 200 } = paused
  if (verdict.action === 'block') {
    return browser.tell('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' })
  }
  if (verdict.action === 'redirect') {
    const responseHeaders = [{ name: 'Location', value: verdict.url }]
    return browser.tell('Fetch.fulfillRequest', { requestId, responseCode: 302, responseHeaders, body: '' })
  }
  const hasOtherPolicy = policyOf(verdict.headers) !== policyOf(paused.responseHeaders)
  if (resourceType !== 'Document' || redirectOf(paused) !== undefined || !hasOtherPolicy) {
    return browser.tell('Fetch.continueResponse', {
      requestId,
      responseCode,
      responseHeaders: verdict.headers,
    })
  }
  // The engine has read a document's policy by now, and reads it anew only from a whole answer.
  const { body, base64Encoded } = await browser.send('Fetch.getResponseBody', { requestId })
  const bytes = Buffer.from(body, base64Encoded ? 'base64' : 'utf8')
  const responseHeaders = verdict.headers.filter(({ name }) => !OF_TRANSPORT.test(name))
  const { url } = paused.request
  if (!THIS_COMPUTER.test(new URL(url).hostname)) {
    await browser.send('Fetch.fulfillRequest', {
      requestId,
      responseCode,
      responseHeaders,
      body: bytes.toString('base64'),
    })
    return
  }
  // From us it would count as a page of the web, which may not call this computer's other servers. Only a new request
  // can be led to where we offer it.
  const headers = responseHeaders.flatMap(sendable)
  offers.set(chainOf(requestId), await offerOnLoopback({ status: responseCode, headers, body: bytes }))
  browser.tell('Fetch.fulfillRequest', {
    requestId,
    responseCode: 307,
    responseHeaders: [{ name: 'Location', value: url }, ...responseHeaders],
    body: '',
  })
}

/** Gives the address of what a request has come back for. */
export function takeOffer({ requestId }: Paused): string | undefined {
  const chain = chainOf(requestId)
  const offer = offers.get(chain)
  offers.delete(chain)
  return offer
}
