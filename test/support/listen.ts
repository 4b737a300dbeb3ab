import { once } from 'node:events'
import type { Server } from 'node:http'
import type { AddressInfo } from 'node:net'

export interface Listening {
  port: number
  /** Ends also the connections that are still open. */
  close(): void
}

/** Lets the programs of this computer reach a server, on a port that the system chooses unless one is named. */
export async function listen(server: Server, port = 0, host = '127.0.0.1'): Promise<Listening> {
  await once(server.listen(port, host), 'listening')
  return {
    port: (server.address() as AddressInfo).port,
    close() {
      server.closeAllConnections()
      server.close()
    },
  }
}
