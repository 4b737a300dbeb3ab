import type { MessageOutcome } from '../shared/wire.ts'
import { attempt, makeListeners, withLastError } from './api.ts'
import { type Callback, handle, tell } from './line.ts'

/** Messages and ports between content scripts and the rest of an extension, which travel through the host. */

interface Port {
  receive(message: unknown): void
  end(error?: string): void
}

const ports = new Map<string, Port>()

function makePort(id: string, name: string, sender?: unknown) {
  const [messages, ends] = [makeListeners(), makeListeners()]
  const port = {
    name,
    sender,
    onMessage: messages.event,
    onDisconnect: ends.event,
    postMessage(message: unknown): void {
      if (!ports.has(id)) throw new Error('Attempting to use a disconnected port object')
      tell('port.post', id, message)
    },
    disconnect(): void {
      if (ports.delete(id)) tell('port.end', id)
    },
  }
  ports.set(id, {
    receive: message => messages.raise(message, port),
    end: error => (error ? withLastError(error, () => ends.raise(port)) : ends.raise(port)),
  })
  return port
}

/** To a tab's content scripts, or without a tab to the extension's own pages and worker. */
export function openPort(info: unknown, tabId?: unknown) {
  const id = crypto.getRandomValues(new Uint32Array(4)).join('-')
  const name = String((info as { name?: unknown } | undefined)?.name ?? '')
  tell('port.open', id, name, tabId === undefined ? null : { ...(info as object), tabId })
  return makePort(id, name)
}

function deliver(listeners: Callback[], message: unknown, sender: unknown): Promise<MessageOutcome> {
  return new Promise(resolve => {
    if (listeners.length === 0) return resolve(undefined)
    const respond = (answer: unknown) => resolve({ answer })
    const results = listeners.map(listener => attempt(listener, [message, sender, respond]))
    for (const result of results) {
      if (!(result instanceof Promise)) continue
      // An async listener that has nothing to say must not forestall one that has.
      const isAlone = results.filter(each => each === true || each instanceof Promise).length === 1
      result.then(
        answer => (answer !== undefined || isAlone) && respond(answer),
        error => resolve({ error: String(error?.message ?? error) }),
      )
    }
    if (results.includes(true)) return
    const promised = results.filter(result => result instanceof Promise)
    if (promised.length === 0) resolve({ isSilent: true })
    else Promise.allSettled(promised).then(() => resolve({ isSilent: true }))
  })
}

export function hearMessages(onMessage: Map<Callback, unknown>, onConnect: Map<Callback, unknown>): void {
  handle('runtime.onMessage', (message, sender) => deliver([...onMessage.keys()], message, sender))
  handle('runtime.onConnect', (id: string, name: string, sender: unknown) => {
    if (onConnect.size === 0) return false
    const port = makePort(id, name, sender)
    for (const listener of [...onConnect.keys()]) attempt(listener, [port])
    return true
  })
  handle('port.message', (id: string, message: unknown) => ports.get(id)?.receive(message))
  handle('port.ended', (id: string, error?: string) => {
    const port = ports.get(id)
    ports.delete(id)
    port?.end(error)
  })
}
