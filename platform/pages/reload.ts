import { swallow } from '../debug.ts'
import type { Engine } from '../engine/engine.ts'
import type { RunningPage } from './runningPage.ts'

/** Has a load pass by the site's service worker, and by the cache too if all files are to come from the server. */
export async function loadPastWorker(
  engine: Engine,
  { guest, navigation, departure }: RunningPage,
  load: () => Promise<void>,
  ignoresCache = false,
): Promise<void> {
  // A session of its own, as another one may be listening to the network.
  const session = await engine.attach(guest.targetId)

  /** What the cache no longer has fails first, and is then asked for anew. */
  async function whenLoaded(): Promise<void> {
    do await guest.session.next('Page.loadEventFired')
    while (navigation.hasFailed)
  }

  if (ignoresCache) guest.ignoresCache = true
  try {
    // They hold at once, but are answered only by the next document if one is on its way.
    session.tell('Network.enable')
    session.tell('Network.setCacheDisabled', { cacheDisabled: ignoresCache })
    session.tell('Network.setBypassServiceWorker', { bypass: true })
    const isLoaded = Promise.race([whenLoaded(), departure.whenStaying]).catch(swallow)
    await load()
    await isLoaded
  } finally {
    if (ignoresCache) guest.ignoresCache = false
    engine.detach(session)
  }
}
