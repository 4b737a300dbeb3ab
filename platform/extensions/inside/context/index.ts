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
  if (globals.browser !== chrome) fix(globals, 'browser', chrome)

  const started = () => setTimeout(() => send({ type: 'started' }))
  if (!isPage) return void started()
  if (isTop) addEventListener('DOMContentLoaded', started, { once: true })
  servePage(isTop)
}

/**
 * When a page of the extension comes into an empty frame whose window somebody has used already, it keeps that window,
 * and the engine's API appears there without a script of ours. So it is replaced when it is first looked at.
 */
function installLater(chrome: Chrome): void {
  const binding = globals[BINDING]
  delete globals[BINDING]
  let isInstalled = false
  function get(): Chrome {
    if (!isInstalled && chrome.runtime?.id) {
      isInstalled = true
      globals[BINDING] = binding
      install(chrome)
    }
    return chrome
  }
  // Whoever holds the object already must not find the engine's own in it.
  for (const name of ['tabs', 'windows']) fix(chrome, name, undefined)
  for (const name of ['chrome', 'browser'])
    Object.defineProperty(globalThis, name, { get, set() {}, configurable: false })
  // It would open a window of the engine's.
  globals.open = () => null
}

const chrome = globals.chrome as Chrome | undefined

if (!origin.startsWith('chrome-extension:') || !chrome) {
  delete globals[BINDING]
} else if (!chrome.runtime?.id) {
  installLater(chrome)
} else if (!(RECEIVER in globals)) {
  try {
    install(chrome)
  } catch (error) {
    console.warn(`Corvella extension APIs could not be added: ${(error as Error).message}`)
  }
}
