import type { Readable, Writable } from 'node:stream'
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.d.ts'
import { CLOSED, Session } from './session.ts'

interface Incoming {
  id?: number
  sessionId?: string
  method?: string
  params?: unknown
  result?: unknown
  error?: { message: string; code: number }
}

export interface Connection {
  /** Calls and events of the browser itself, not of one page. */
  readonly browser: Session
  /** Puts another session in the place of `browser`, with the calls that it has taken already. */
  handOver(browser: Session): void
  /** The session of an attached target. It exists from the moment its target is attached until it is detached. */
  session(id: string): Session
  /** Fails every waiting call; nothing can be sent afterwards. */
  end(reason: string): void
}

/** Speaks the DevTools Protocol over Chromium's pipe: JSON messages, each ended by a zero byte. */
export function connect(toEngine: Writable, fromEngine: Readable): Connection {
  const sessions = new Map<string, Session>()
  let lastCall = 0

  const transport = {
    nextCall: () => ++lastCall,
    write: (message: object) => {
      toEngine.write(`${JSON.stringify(message)}\0`)
    },
  }

  let browser = new Session(transport)

  function receive(message: Incoming): void {
    const session = message.sessionId ? sessions.get(message.sessionId) : browser
    if (!session) return
    if (message.id !== undefined) {
      session.settle(message.id, message.result, message.error?.message, message.error?.code)
      return
    }
    if (!message.method) return
    trackTargets(message)
    session.emit(message.method as keyof ProtocolMapping.Events, message.params)
  }

  function trackTargets({ method, params }: Incoming): void {
    if (method === 'Target.attachedToTarget') {
      const { sessionId } = params as ProtocolMapping.Events['Target.attachedToTarget'][0]
      sessions.set(sessionId, new Session(transport, sessionId))
    } else if (method === 'Target.detachedFromTarget') {
      const { sessionId } = params as ProtocolMapping.Events['Target.detachedFromTarget'][0]
      sessions.get(sessionId)?.end(CLOSED)
      sessions.delete(sessionId)
    }
  }

  // A message can arrive in many pieces (a picture has megabytes): they are joined once, when its end is there.
  let pieces: Buffer[] = []
  fromEngine.on('data', (data: Buffer) => {
    let start = 0
    for (let end = data.indexOf(0); end >= 0; end = data.indexOf(0, start)) {
      pieces.push(data.subarray(start, end))
      const text = pieces.length === 1 ? pieces[0]!.toString() : Buffer.concat(pieces).toString()
      pieces = []
      start = end + 1
      receive(JSON.parse(text))
    }
    if (start < data.length) pieces.push(data.subarray(start))
  })

  function end(reason: string): void {
    for (const session of sessions.values()) session.end(reason)
    sessions.clear()
    browser.end(reason)
  }

  // Writing to an engine that has just died raises an error here; its end is reported by the process itself.
  toEngine.on('error', () => {})

  return {
    get browser() {
      return browser
    },
    handOver(session) {
      browser = session
      session.open(transport)
    },
    session(id) {
      const session = sessions.get(id)
      if (!session) throw new Error('The page was closed')
      return session
    },
    end,
  }
}
