import { once } from 'node:events'
import { createServer, type Server } from 'node:http'
import { neighbours } from '../neighbours.ts'
import { answerEmpty } from './http.ts'
import { bridge, bridgeState, changeBridge, LAST_PORT, lanAllowed, phoneAllowed } from './state.ts'

/** Longer than clients keep a connection: else a call could begin on one that is just being closed. */
const KEEP_ALIVE = 65_000

let server: Server | undefined
let lastRestart = Promise.resolve()

function makeServer(servesLan: boolean): Server {
  const made = createServer(async (request, response) => {
    try {
      await (await import('./routes.ts')).route(request, response, servesLan)
    } catch (error) {
      console.warn('[bridge]', error)
      if (response.headersSent) response.destroy()
      else answerEmpty(response, 500)
    }
  })
  return Object.assign(made, { keepAliveTimeout: KEEP_ALIVE, headersTimeout: KEEP_ALIVE + 1000 })
}

/** Apps are set up with the port, so the one that was free is the first to try next time. */
async function listen(on: Server, host: string): Promise<void> {
  try {
    await once(on.listen(bridge.port, host), 'listening')
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE' || bridge.port >= LAST_PORT) throw error
    changeBridge({ port: bridge.port + 1 })
    await listen(on, host)
  }
}

async function restart(): Promise<void> {
  bridgeState.isListening = false
  if (server?.listening) {
    const closed = once(server.close(), 'close')
    server.closeAllConnections()
    await closed
  }
  server = makeServer(lanAllowed())
  await listen(server, lanAllowed() || phoneAllowed() ? '0.0.0.0' : '127.0.0.1')
  bridgeState.isListening = true
  // Sync carries the phone's link, and there is one only while the bridge listens.
  if (phoneAllowed()) neighbours.corvSyncNotify?.('tabs')
}

/** Starts the server with the settings as they are now. Calls in progress are cut off. */
export function restartBridge(): Promise<void> {
  lastRestart = lastRestart
    .then(restart)
    .catch(error => console.warn('Claude Code bridge could not start', error))
  return lastRestart
}
