import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { createServer, type IncomingMessage, STATUS_CODES } from 'node:http'
import type { Duplex } from 'node:stream'
import { swallow } from '../debug.ts'
import type { Platform } from '../index.ts'
import type { PageView } from '../pages/pageView.ts'
import type { PortContext, TabActions } from './context.ts'
import { WebTabs } from './webTabs.ts'

export interface TabsPortOptions {
  port: number
  partition: string
  actions: TabActions
  /** While this is false the port answers nobody. */
  isOpen(): boolean
  /** Asked for each connection. */
  approve(): Promise<boolean>
}

export interface TabsPort {
  /** Tells of a page that is a tab's. */
  addTab(page: PageView): void
  disconnectAll(): void
}

const CONNECTION_PATH = /^\/devtools\/(browser|page)\/([A-Za-z0-9-]+)$/

/** A web page sends its origin, and one on a name that was rebound to this computer at least that name. */
const isFromProgram = ({ headers: { origin, host = '' } }: IncomingMessage) =>
  !origin && /^(127\.0\.0\.1|localhost|\[::1\])(:\d+)?$/i.test(host)

const pathOf = ({ url = '' }: IncomingMessage) => url.split('?')[0] ?? ''

/**
 * A DevTools port for Playwright, Puppeteer and their like, on which the browser looks like a plain Chromium that has
 * only our web tabs. It relays to the engine's pipe. Fails when it can't listen.
 */
export async function openTabsPort({ engine, pages }: Platform, options: TabsPortOptions): Promise<TabsPort> {
  const { port, partition, actions, isOpen, approve } = options
  const tabs = new WebTabs(engine)
  const context: PortContext = { engine, pages, tabs, actions, partition }
  const sockets = new Set<Duplex>()
  const browserId = randomUUID()
  const addressOf = (path: string) => `ws://127.0.0.1:${port}/devtools/${path}`

  async function version() {
    const { product, protocolVersion, userAgent, jsVersion } = await engine.browser.send('Browser.getVersion')
    return {
      Browser: product,
      'Protocol-Version': protocolVersion,
      'User-Agent': userAgent,
      'V8-Version': jsVersion,
      webSocketDebuggerUrl: addressOf(`browser/${browserId}`),
    }
  }

  const list = () =>
    tabs.all().map(({ targetId: id, page: { title, url } }) => ({
      description: '',
      id,
      title,
      type: 'page',
      url,
      webSocketDebuggerUrl: addressOf(`page/${id}`),
    }))

  async function answerTo(request: IncomingMessage): Promise<[status: number, body: object]> {
    if (!isFromProgram(request) || !isOpen()) return [403, { error: 'not allowed' }]
    const path = pathOf(request).replace(/\/+$/, '')
    if (path === '/json' || path === '/json/list') return [200, list()]
    if (path !== '/json/version') return [404, { error: 'not found' }]
    const answer = await version().catch(swallow)
    return answer ? [200, answer] : [502, { error: 'the DevTools port is not available' }]
  }

  /** Gives the status that refuses the connection, if one does. */
  async function upgrade(
    request: IncomingMessage,
    socket: Duplex,
    head: Buffer,
  ): Promise<number | undefined> {
    if (!isFromProgram(request) || !isOpen()) return 403
    const [, kind, id] = CONNECTION_PATH.exec(pathOf(request)) ?? []
    const tab = kind === 'page' ? tabs.find(id) : undefined
    if (kind !== 'browser' && !tab) return 404
    const { accept } = await import('./client.ts')
    if (!(await approve()) || !isOpen()) return 403
    accept(context, { request, socket, head }, tab)
    return undefined
  }

  const server = createServer(async (request, response) => {
    const [status, body] = await answerTo(request)
    response
      .writeHead(status, { 'Content-Type': 'application/json; charset=UTF-8' })
      .end(JSON.stringify(body))
  })
  server.on('upgrade', async (request, socket, head) => {
    sockets.add(socket.on('error', swallow).once('close', () => sockets.delete(socket)))
    const refusal = await upgrade(request, socket, head).catch(() => 500)
    if (refusal) socket.end(`HTTP/1.1 ${refusal} ${STATUS_CODES[refusal]}\r\n\r\n`, () => socket.destroy())
  })
  await once(server.listen(port, '127.0.0.1'), 'listening')

  return {
    addTab: page => tabs.add(page),
    disconnectAll() {
      for (const socket of sockets) socket.destroy()
    },
  }
}
