import { type Browser, chromium } from 'playwright-core'
import WebSocket from 'ws'
import { type BrowserWithBridge, startWithBridge } from './bridge.ts'
import { freePort } from './browser.ts'
import { nextEvent, within } from './wait.ts'

export const SETTINGS_TAB = 'Preferences | Corvella'

export interface BrowserWithPort extends BrowserWithBridge {
  /** "127.0.0.1:PORT" */
  host: string
}

export async function startWithTabsPort(
  options: Parameters<typeof startWithBridge>[0] = {},
): Promise<BrowserWithPort> {
  const port = await freePort()
  const environment = { ...options.environment, CORVELLA_PLAYWRIGHT_TABS_PORT: String(port) }
  return { ...(await startWithBridge({ ...options, environment })), host: `127.0.0.1:${port}` }
}

// biome-ignore lint/suspicious/noExplicitAny: the assertions say what a message must be
type Message = Record<string, any>

/** A client that says exactly what the test tells it to. */
export interface BareClient {
  socket: WebSocket
  events: Message[]
  /** Fails with the port's own message. */
  send(method: string, params?: object, sessionId?: string, id?: number): Promise<Message>
}

export async function connectBare(address: string, options?: WebSocket.ClientOptions): Promise<BareClient> {
  const socket = new WebSocket(address, options)
  const events: Message[] = []
  const waiting = new Map<number, (answer: Message) => void>()
  let lastId = 0
  socket.on('message', data => {
    const message = JSON.parse(String(data))
    if (message.id) waiting.get(message.id)?.(message)
    else events.push(message)
  })
  await nextEvent(socket, 'open')
  return {
    socket,
    events,
    async send(method, params, sessionId, id = ++lastId) {
      socket.send(JSON.stringify({ id, method, params, sessionId }))
      const { result, error } = await within(
        method,
        new Promise<Message>(resolve => waiting.set(id, resolve)),
      )
      if (error) throw new Error(error.message)
      return result
    },
  }
}

export const connectPlaywright = (host: string): Promise<Browser> => chromium.connectOverCDP(`http://${host}`)
