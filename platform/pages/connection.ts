import { setTimeout as sleep } from 'node:timers/promises'
import { swallow } from '../debug.ts'
import type { Engine } from '../engine/engine.ts'
import type { Session } from '../protocol/session.ts'
import type { Guest } from './guest.ts'

/** A server that is there is reached sooner. How long its answer takes is another matter. */
const CONNECTION_LIMIT = 3000
/** In bytes; a text that was written by hand is shorter. */
const MAX_SENT = 1_000_000

/** To hear of requests without what they carry: a large upload would hold up this process. 0 stands for no limit. */
export const WITHOUT_BODIES = { maxTotalBufferSize: 0, maxResourceBufferSize: 0, maxPostDataSize: 1 }

/** A session of its own, as another one may be listening to the network. */
async function openListener(engine: Engine, targetId: string, options = WITHOUT_BODIES): Promise<Session> {
  const session = await engine.attach(targetId)
  session.tell('Network.enable', options)
  return session
}

/** Gives what ends it. */
function listenTo(
  listening: Promise<Session>,
  engine: Engine,
  listen: (session: Session) => void,
): () => void {
  listening.then(listen).catch(swallow)
  return () => void listening.then(session => engine.detach(session)).catch(swallow)
}

/**
 * Calls `onSilence` when the next request of a page to a host gets no connection: the engine would wait for minutes. Settles
 * when that request may begin.
 */
export async function watchConnection(
  engine: Engine,
  targetId: string,
  host: string,
  onSilence: () => void,
): Promise<void> {
  const session = await openListener(engine, targetId)
  let isConnected = false
  // The headers are told as they are sent.
  session.on('Network.requestWillBeSentExtraInfo', ({ headers }) => {
    isConnected ||= [headers.Host, headers[':authority']].includes(host)
  })
  sleep(CONNECTION_LIMIT, undefined, { ref: false }).then(() => {
    engine.detach(session)
    if (!isConnected) onSilence()
  })
}

/** Tells when a page's next document has been answered, by its server or by the site's worker. Gives what ends that. */
export function listenForAnswer(engine: Engine, { targetId }: Guest, onAnswer: () => void): () => void {
  return listenTo(openListener(engine, targetId), engine, session =>
    session.on('Network.responseReceived', ({ frameId, type }) => {
      if (frameId === targetId && type === 'Document') onAnswer()
    }),
  )
}

/** Tells what the servers of a page have taken from it, as far as that is text. Gives what ends that. */
export function listenForSent(
  engine: Engine,
  { targetId }: Guest,
  onSent: (text: string) => void,
): () => void {
  return listenTo(
    openListener(engine, targetId, { ...WITHOUT_BODIES, maxPostDataSize: MAX_SENT }),
    engine,
    session => {
      const unanswered = new Map<string, string>()
      session.on('Network.requestWillBeSent', ({ requestId, request: { postDataEntries = [] } }) => {
        const text = postDataEntries.map(({ bytes = '' }) => Buffer.from(bytes, 'base64')).join('')
        if (text) unanswered.set(requestId, text)
      })
      session.on('Network.responseReceived', ({ requestId, response: { status } }) => {
        const text = unanswered.get(requestId)
        unanswered.delete(requestId)
        if (text && status < 400) onSent(text)
      })
      session.on('Network.loadingFailed', ({ requestId }) => unanswered.delete(requestId))
      session.on('Network.webSocketFrameSent', ({ response }) => onSent(response.payloadData))
    },
  )
}
