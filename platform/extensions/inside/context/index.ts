import { BINDING, ORIGINAL_MANIFEST, RECEIVER } from '../../shared/wire.ts'
import { connect, globals, type Names, receive, send } from '../line.ts'
import { addNamespaces } from './namespaces.ts'
import { servePage } from './page.ts'
import { type Chrome, fix, takeOverRuntime } from './runtime.ts'

/**
 * Runs first in an extension's worker and in each of its pages. The engine knows nothing of our tabs and windows, so
 * all of `chrome` that concerns them is replaced with calls to the host.
 */

const LOOK_EVERY = 5

/** A worker starts without waiting for the host. */
function connectSoon(): void {
  if (!connect()) setTimeout(connectSoon, LOOK_EVERY)
}

function install(chrome: Chrome): void {
  const isPage = typeof document !== 'undefined'
  const isTop = !isPage || location.ancestorOrigins[0] !== location.origin
  Object.defineProperty(globalThis, RECEIVER, { value: receive })
  connectSoon()
  send({ type: 'hello', url: location.href, isTop, frameName: isPage && isTop ? window.name : undefined })

  const manifest = chrome.runtime.getManifest()[ORIGINAL_MANIFEST] as Names
  takeOverRuntime(chrome, manifest)
  addNamespaces(chrome, manifest)
  // The engine has a second, separate object under this name.
  fix(globals, 'browser', chrome)

  const started = () => setTimeout(() => send({ type: 'started' }))
  if (!isPage) return void started()
  addEventListener('DOMContentLoaded', started, { once: true })
  servePage(isTop)
}

const chrome = globals.chrome as Chrome | undefined

if (location.protocol !== 'chrome-extension:' || !chrome?.runtime?.id) {
  delete globals[BINDING]
} else if (!(RECEIVER in globals)) {
  try {
    install(chrome)
  } catch (error) {
    console.warn(`Corvella extension APIs could not be added: ${(error as Error).message}`)
  }
}
