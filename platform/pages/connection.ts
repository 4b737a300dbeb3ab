import { setTimeout as sleep } from 'node:timers/promises'
import { swallow } from '../debug.ts'
import type { Engine } from '../engine/engine.ts'
import type { Session } from '../protocol/session.ts'
import type { Guest } from './guest.ts'

/** A server that is there is reached sooner. How long its answer takes is another matter. */
const CONNECTION_LIMIT = 3000
/** To hear of requests without what they carry: a large upload would hold up this process. 0 stands for no limit. */
export const WITHOUT_BODIES = { maxTotalBufferSize: 0, maxResourceBufferSize: 0, maxPostDataSize: 1 }

/** In bytes; a text that was written by hand is shorter. */
const MAX_SENT = 1_000_000
/** The page's process keeps what its last requests carried, to be asked for it. */
const WITH_TEXTS = { ...WITHOUT_BODIES, maxTotalBufferSize: 10 * MAX_SENT, maxResourceBufferSize: MAX_SENT }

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

/** Tells what servers have taken from a page or one of its workers, as far as that is text. */
function hearSent(session: Session, onSent: (text: string) => void): void {
  const unanswered = new Map<string, Promise<string | undefined>>()
  session.on('Network.requestWillBeSent', ({ requestId, request }) => {
    if (!request.hasPostData) return
    // The event itself leaves out what comes from a blob.
    const body = session.send('Network.getRequestPostData', { requestId })
    const text = body.then(({ postData }) => postData, swallow)
    unanswered.set(requestId, text)
  })
  session.on('Network.responseReceived', async ({ requestId, response: { status } }) => {
    const sent = unanswered.get(requestId)
    unanswered.delete(requestId)
    const text = status < 400 && (await sent)
    if (text) onSent(text)
  })
  session.on('Network.loadingFailed', ({ requestId }) => unanswered.delete(requestId))
  session.on('Network.webSocketFrameSent', ({ response }) => onSent(response.payloadData))
}

/** The same for all of a page. Gives what ends it. */
export function listenForSent(
  engine: Engine,
  { targetId }: Guest,
  onSent: (text: string) => void,
): () => void {
  return listenTo(openListener(engine, targetId, WITH_TEXTS), engine, session => {
    hearSent(session, onSent)
    session.on('Target.attachedToTarget', ({ sessionId }) => {
      const worker = engine.session(sessionId)
      hearSent(worker, onSent)
      worker.tell('Network.enable', WITH_TEXTS)
    })
    const filter = [{ type: 'worker' }]
    session.tell('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: false,
      flatten: true,
      filter,
    })
  })
}
