import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import { type WebSocket, WebSocketServer } from 'ws'
import { isRecord } from '../../messages/define.ts'
import { swallow } from '../debug.ts'
import { type RelayedAnswer, SERVER_ERROR } from '../protocol/session.ts'
import { Attachments } from './attachments.ts'
import { type BrowserCalls, browserCalls } from './browserCalls.ts'
import type { PortContext } from './context.ts'
import { callPage } from './pageCalls.ts'
import { NO_TARGET, notAvailable, type Params } from './rules.ts'
import type { WebTab } from './webTabs.ts'

const MAX_MESSAGE = 256 * 1024 * 1024
/** The engine gives up its pipe, and with it every tab, over a message of 100 MiB. */
const MAX_CALL = 96 * 1024 * 1024
/** The ids from here on are not a client's to use. */
const PRIVATE_ID_BASE = 2_000_000_000

interface Call {
  id: number
  method: string
  params: Params
  sessionId: string | undefined
}

const sockets = new WebSocketServer({
  noServer: true,
  clientTracking: false,
  perMessageDeflate: false,
  maxPayload: MAX_MESSAGE,
})

function parse(text: string): Call | undefined {
  try {
    const { id, method, params, sessionId } = JSON.parse(text)
    if (typeof id !== 'number' || typeof method !== 'string') return undefined
    return { id, method, params: isRecord(params) ? params : {}, sessionId: sessionId || undefined }
  } catch {
    return undefined
  }
}

/** `onlyTab`: the client has connected to one page, and speaks to it without naming a session. */
async function serve(context: PortContext, socket: WebSocket, onlyTab: WebTab | undefined): Promise<void> {
  let ownSession: string | undefined
  const send = (message: object) => socket.send(JSON.stringify(message))
  const attachments = new Attachments(context, (method, params, sessionId) => {
    if (!onlyTab || sessionId)
      send({ method, params, sessionId: sessionId === ownSession ? undefined : sessionId })
    else if (method === 'Target.detachedFromTarget' && params.sessionId === ownSession) socket.close()
  })
  const browser: BrowserCalls = browserCalls(context, attachments)

  /** Answers and events of a page go out in the engine's order, without a wait between: clients rely on it. */
  function carryOut(
    { id, method, params, sessionId = ownSession }: Call,
    answer: (answer: RelayedAnswer) => void,
  ) {
    const attachment = attachments.find(sessionId)
    if (id >= PRIVATE_ID_BASE || !(attachment || browser.isSession(sessionId))) throw new Error(NO_TARGET)
    const ofBrowser = attachment && method === 'Target.setAutoAttach' ? undefined : browser.find(method)
    if (ofBrowser) return ofBrowser(params, { sessionId, attachment })
    if (!attachment) throw notAvailable(method)
    return callPage(context, attachment, { method, params, answer })
  }

  async function receive(data: Buffer): Promise<void> {
    const call = parse(data.toString())
    if (!call) return
    const answer = (outcome: RelayedAnswer) => send({ id: call.id, ...outcome, sessionId: call.sessionId })
    try {
      if (data.length > MAX_CALL) throw new Error('The message is too large')
      const result = await carryOut(call, answer)
      if (result) answer({ result })
    } catch (error) {
      answer({ error: { code: SERVER_ERROR, message: (error as Error).message } })
    }
  }

  const stopWatchingEngine = context.engine.browser.onEnd(() => socket.terminate())
  socket.on('error', swallow).on('message', receive)
  socket.once('close', () => {
    stopWatchingEngine()
    browser.end()
    attachments.end()
  })
  if (!onlyTab) return
  socket.pause()
  ownSession = await attachments.attach(onlyTab, undefined).catch(() => void socket.terminate())
  socket.resume()
}

/** Takes over a connection that has been approved. */
export function accept(
  context: PortContext,
  { request, socket, head }: { request: IncomingMessage; socket: Duplex; head: Buffer },
  onlyTab: WebTab | undefined,
): void {
  sockets.handleUpgrade(request, socket, head, client => serve(context, client, onlyTab))
}
