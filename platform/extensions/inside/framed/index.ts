import { fromFramedAddress } from '../../shared/framedPages.ts'
import { RECEIVER, type WorldStart } from '../../shared/wire.ts'
import { addNamespaces } from '../context/namespaces.ts'
import type { Chrome } from '../context/runtime.ts'
import { connectSoon, globals, receive, send } from '../line.ts'
import { makeChrome } from '../world/chrome.ts'

/**
 * Runs first in a page of the extension that is shown inside a site, where the engine gives it no API at all. The host
 * wraps it in a function that gives it `start`.
 */
declare const start: WorldStart

const chrome = makeChrome(start) as Chrome
Object.defineProperty(globalThis, RECEIVER, { value: receive })
connectSoon()
send({ type: 'hello', url: fromFramedAddress(location.href), isTop: false })
addNamespaces(chrome, start.manifest)
for (const name of ['chrome', 'browser']) globals[name] = chrome
addEventListener('DOMContentLoaded', () => send({ type: 'started' }), { once: true })
