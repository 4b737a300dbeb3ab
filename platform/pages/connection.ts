import { setTimeout as sleep } from 'node:timers/promises'
import type { Engine } from '../engine/engine.ts'

/** A server that is there is reached sooner. How long its answer takes is another matter. */
const CONNECTION_LIMIT = 3000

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
  // A session of its own, as another one may be listening to the network.
  const session = await engine.attach(targetId)
  let isConnected = false
  // The headers are told as they are sent.
  session.on('Network.requestWillBeSentExtraInfo', ({ headers }) => {
    isConnected ||= [headers.Host, headers[':authority']].includes(host)
  })
  session.tell('Network.enable', { maxTotalBufferSize: 0, maxResourceBufferSize: 0 })
  sleep(CONNECTION_LIMIT, undefined, { ref: false }).then(() => {
    engine.detach(session)
    if (!isConnected) onSilence()
  })
}
