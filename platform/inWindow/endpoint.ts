import type { WindowEndpoint } from '../../messages/endpoint.ts'
import type { FromPage, ToPage } from './wire.ts'

type Listener = (data: unknown) => void
type Handler = (data: unknown) => unknown

const text = (error: unknown): string => (error instanceof Error ? error.message : String(error))

/** The page's half of the message line. */
export function createEndpoint(send: (message: FromPage) => void): {
  endpoint: WindowEndpoint
  receive(message: ToPage): void
} {
  const listeners = new Map<string, Set<Listener>>()
  const handlers = new Map<string, Handler>()
  const waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>()
  let lastCall = 0

  // A module that is still loading has not asked for its messages yet: they wait until the page is there.
  let early: ToPage[] | undefined = []
  addEventListener('load', () => {
    const held = early ?? []
    early = undefined
    for (const message of held) deliver(message)
  })

  async function answer(call: number, name: string, data: unknown): Promise<void> {
    try {
      const handler = handlers.get(name)
      if (!handler) throw new Error(`This window does not answer "${name}"`)
      send({ type: 'answer', call, result: await handler(data) })
    } catch (error) {
      send({ type: 'answer', call, error: text(error) })
    }
  }

  function deliver(message: ToPage): void {
    if (message.type === 'question') {
      answer(message.call, message.name, message.data)
      return
    }
    if (message.type === 'answer') {
      const call = waiting.get(message.call)
      waiting.delete(message.call)
      if (message.error === undefined) call?.resolve(message.result)
      else call?.reject(new Error(message.error))
      return
    }
    for (const listener of listeners.get(message.name) ?? []) {
      try {
        listener(message.data)
      } catch (error) {
        console.error(error)
      }
    }
  }

  const endpoint = {
    send(name: string, data?: unknown) {
      send({ type: 'message', name, data })
    },
    invoke(name: string, data?: unknown) {
      return new Promise((resolve, reject) => {
        const call = ++lastCall
        waiting.set(call, { resolve, reject })
        send({ type: 'message', name, data, call })
      })
    },
    on(name: string, listener: Listener) {
      const own = listeners.get(name) ?? new Set()
      listeners.set(name, own)
      own.add(listener)
      return () => own.delete(listener)
    },
    handle(name: string, handler: Handler) {
      handlers.set(name, handler)
    },
  }

  return {
    // The names and payloads are checked where the endpoint is used; here every message is alike.
    endpoint: endpoint as unknown as WindowEndpoint,
    receive(message) {
      // Answers go through at once: a boot may wait for one.
      if (early && message.type !== 'answer') early.push(message)
      else deliver(message)
    },
  }
}
