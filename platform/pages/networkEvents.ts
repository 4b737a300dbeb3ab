import type { Protocol } from 'devtools-protocol'
import { fromEngineAddress } from '../internalPages.ts'
import { isFirstPage, startedAddress } from './guest.ts'
import type { RunningPage } from './runningPage.ts'

export interface ResponseHead {
  status: number
  statusText: string
  mime: string
}

/**
 * What happens on a page's network, in the order in which it does. All hops of a redirect have the same `id`. A `time`
 * is in milliseconds of the engine's own clock, and absent where the engine does not tell it.
 */
export type NetworkEvent =
  /** The page is sent to another document. Told also while no requests are. */
  | { kind: 'load'; url: string }
  /** The answer to this request is now the page. */
  | { kind: 'committed'; id: string }
  | {
      kind: 'started'
      id: string
      url: string
      method: string
      /** In lower case. */
      type: string
      documentUrl?: string
      isPage: boolean
      time?: number
      date: number
      /** The answer that ended the hop before. */
      redirect?: ResponseHead
    }
  | { kind: 'answered'; id: string; head: ResponseHead; type?: string }
  | { kind: 'cached'; id: string }
  | { kind: 'failed'; id: string; errorText: string; blockedReason: string }
  | { kind: 'ended'; id: string; time?: number; bytes?: number }

const headOf = ({ status, statusText, mimeType }: Protocol.Network.Response): ResponseHead => ({
  status,
  statusText,
  mime: mimeType,
})

/** Requests come only while the session's network domain is on. Those of workers and other sites' frames never do. */
export function hearNetwork(
  { guest, frames, navigation }: RunningPage,
  listener: (event: NetworkEvent) => void,
): void {
  const { session, targetId } = guest
  const tell = (event: NetworkEvent) => navigation.isHushed || listener(event)
  /** The request for each frame's next document, until that is there. */
  const frameRequests = new Map<string, { id: string; isAnswered: boolean }>()
  const isAnsweredAlone = (id: string) =>
    [...frameRequests.values()].some(next => next.id === id && next.isAnswered)

  session.on('Page.frameStartedNavigating', started => {
    const { frameId, url, navigationType } = started
    if (frameId === targetId && !/sameDocument/i.test(navigationType) && !isFirstPage(url))
      tell({ kind: 'load', url: startedAddress(guest, started) })
  })
  session.on('Page.frameNavigated', ({ frame }) => {
    if (frame.id === targetId) tell({ kind: 'committed', id: frame.loaderId })
  })
  session.on('Network.requestWillBeSent', event => {
    const { requestId: id, request, frameId, type = 'Other', documentURL, redirectResponse } = event
    if (type === 'Document' && frameId) frameRequests.set(frameId, { id, isAnswered: false })
    const isPage = type === 'Document' && frameId === targetId
    // This one is led on, and reaches no server.
    if (isPage && guest.detour.address && !redirectResponse) return
    tell({
      kind: 'started',
      id,
      url: fromEngineAddress(request.url),
      method: request.method,
      type: type.toLowerCase(),
      documentUrl: documentURL ? fromEngineAddress(documentURL) : undefined,
      isPage,
      time: event.timestamp * 1000,
      date: Math.round(event.wallTime * 1000),
      redirect: redirectResponse && headOf(redirectResponse),
    })
  })
  session.on('Network.requestServedFromCache', ({ requestId: id }) => tell({ kind: 'cached', id }))
  session.on('Network.responseReceived', ({ requestId: id, response, type, frameId = '' }) => {
    const next = frameRequests.get(frameId)
    if (next?.id === id) next.isAnswered = true
    tell({ kind: 'answered', id, head: headOf(response), type: type.toLowerCase() })
    if (response.fromDiskCache || response.fromPrefetchCache || response.fromServiceWorker)
      tell({ kind: 'cached', id })
  })
  session.on('Network.loadingFinished', ({ requestId: id, timestamp, encodedDataLength }) =>
    tell({ kind: 'ended', id, time: timestamp * 1000, bytes: Math.round(encodedDataLength) }),
  )
  session.on('Network.loadingFailed', ({ requestId: id, timestamp, canceled, ...reasons }) => {
    // Of what we stop ourselves the engine says that its developer tools did it.
    const errorText = reasons.errorText.replace('.Inspector', '') || (canceled ? 'canceled' : 'failed')
    const isOurs = reasons.blockedReason === 'inspector'
    const blockedReason = isOurs ? '' : (reasons.blockedReason ?? reasons.corsErrorStatus?.corsError ?? '')
    // The frame keeps its document when the answer is a file to store, or empty.
    const bringsNoDocument = errorText === 'net::ERR_ABORTED' && isAnsweredAlone(id)
    if (!bringsNoDocument) tell({ kind: 'failed', id, errorText, blockedReason })
    tell({ kind: 'ended', id, time: timestamp * 1000 })
  })

  session.on('Network.webSocketCreated', ({ requestId: id, url }) =>
    tell({ kind: 'started', id, url, method: 'GET', type: 'websocket', isPage: false, date: Date.now() }),
  )
  session.on(
    'Network.webSocketHandshakeResponseReceived',
    ({ requestId: id, response: { status, statusText } }) =>
      tell({ kind: 'answered', id, head: { status, statusText, mime: '' } }),
  )
  session.on('Network.webSocketFrameError', ({ requestId: id, errorMessage }) =>
    tell({ kind: 'failed', id, errorText: errorMessage || 'WebSocket error', blockedReason: '' }),
  )
  session.on('Network.webSocketClosed', ({ requestId: id }) => tell({ kind: 'ended', id }))

  // The document of another site's frame, and the script of a worker, begin here and end in a session of their own.
  frames.on('committed', document => {
    const request = frameRequests.get(document.frameId)
    frameRequests.delete(document.frameId)
    if (request && document.session !== session) tell({ kind: 'ended', id: request.id })
  })
  frames.on('ended', frameId => frameRequests.delete(frameId))
  session.on('Target.attachedToTarget', ({ targetInfo }) => {
    if (targetInfo.type === 'worker') tell({ kind: 'ended', id: targetInfo.targetId })
  })
}
