import { swallow } from '../debug.ts'
import type { Engine } from '../engine/engine.ts'
import type { Guest } from './guest.ts'

/** Loads the page anew with all its files from the server. */
export async function reloadIgnoringCache(engine: Engine, guest: Guest): Promise<void> {
  const { browser } = engine
  // A session of its own, as another one may be listening to the network.
  const { sessionId } = await browser.send('Target.attachToTarget', {
    targetId: guest.targetId,
    flatten: true,
  })
  const session = engine.session(sessionId)
  guest.ignoresCache = true
  try {
    // They hold at once, but are answered only by the next document if one is on its way.
    session.tell('Network.enable')
    session.tell('Network.setCacheDisabled', { cacheDisabled: true })
    session.tell('Network.setBypassServiceWorker', { bypass: true })
    const isLoaded = guest.session.next('Page.loadEventFired').catch(swallow)
    await guest.command('reload')
    await isLoaded
  } finally {
    guest.ignoresCache = false
    browser.tell('Target.detachFromTarget', { sessionId })
  }
}
