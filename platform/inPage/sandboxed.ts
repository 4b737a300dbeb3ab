import { afterPage, isEngineKey, keyInputOf } from '../shared/engineKeys.ts'
import type { FromConsole } from './wire.ts'

/**
 * In a document that may run no scripts, the listeners of the layer's own world are never called. Those of a script
 * that the guest's element puts in are; but its only line is the console, where a word that no page knows marks it.
 * The element puts it into all frames of the page at once, and again for each further such document.
 */

declare const secret: string

const send = (message: FromConsole) => console.debug(secret + JSON.stringify(message))

function onKeyDown(event: KeyboardEvent): void {
  if (!event.isTrusted || !isEngineKey(event)) return
  afterPage(event, () => {
    // Where the layer's own listener runs, it has seen to the press.
    if (event.defaultPrevented) return
    event.preventDefault()
    send({ type: 'key', input: keyInputOf(event) })
  })
}

function reportTitle(): void {
  if (window === top && document.title) send({ type: 'title', title: document.title })
}

if (!(secret in globalThis)) {
  Object.defineProperty(globalThis, secret, { value: true })
  addEventListener('keydown', onKeyDown, true)
  addEventListener('DOMContentLoaded', reportTitle)
  reportTitle()
}
