import { BINDING, ORIGINAL_MANIFEST, RECEIVER } from '../../shared/wire.ts'
import { connectSoon, globals, type Names, receive, send } from '../line.ts'
import { addNamespaces } from './namespaces.ts'
import { servePage } from './page.ts'
import { type Chrome, fix, takeOverRuntime } from './runtime.ts'

/**
 * Runs first in an extension's worker and in each of its pages. The engine knows nothing of our tabs and windows, so
 * all of `chrome` that concerns them is replaced with calls to the host.
 */

function install(chrome: Chrome): void {
  const isPage = typeof document !== 'undefined'
  const isTop = !isPage || location.ancestorOrigins[0] !== origin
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
  if (isTop) addEventListener('DOMContentLoaded', started, { once: true })
  servePage(isTop)
}

const chrome = globals.chrome as Chrome | undefined

// Frames without an address of their own belong to the page that made them, and some of them have the engine's API.
const isInExtension = origin.startsWith('chrome-extension:')

if (!isInExtension || !chrome?.runtime?.id) {
  delete globals[BINDING]
  // It would open a window of the engine's.
  if (isInExtension) globals.open = () => null
} else if (!(RECEIVER in globals)) {
  try {
    install(chrome)
  } catch (error) {
    console.warn(`Corvella extension APIs could not be added: ${(error as Error).message}`)
  }
}
