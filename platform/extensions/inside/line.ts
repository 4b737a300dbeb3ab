import { BINDING, type FromExtension, type ToExtension } from '../shared/wire.ts'

export type Names = Record<string, unknown>
export type Callback = (...args: unknown[]) => unknown

export const globals = globalThis as unknown as Names

// Before the extension's own scripts can replace them.
const { stringify } = JSON
const later = queueMicrotask.bind(globalThis)

const waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>()
const handlers = new Map<string, Callback>()
let lastCall = 0
let held: string[] = []
let toHost: ((text: string) => void) | undefined

function flush(): void {
  if (!toHost || held.length === 0) return
  toHost(`[${held.join()}]`)
  held = []
}

/** What is said in one turn, or before the line is laid, travels together. Functions are left out. */
export function send(message: FromExtension): void {
  if (held.push(stringify(message)) === 1) later(flush)
}

/** Says whether the line is laid. */
export function connect(): boolean {
  toHost = (globals[BINDING] as typeof toHost) ?? toHost
  delete globals[BINDING]
  flush()
  return toHost !== undefined
}

const LOOK_EVERY = 5

/** For a place that starts without waiting for the host. */
export function connectSoon(): void {
  if (!connect()) setTimeout(connectSoon, LOOK_EVERY)
}

export const tell = (name: string, ...args: unknown[]): void => send({ type: 'call', name, args })

export const call = (name: string, ...args: unknown[]): Promise<unknown> =>
  new Promise((resolve, reject) => {
    send({ type: 'call', id: ++lastCall, name, args })
    waiting.set(lastCall, { resolve, reject })
  })

/** What the handler gives is the reply, if the host waits for one. */
export function handle<Args extends unknown[]>(name: string, handler: (...args: Args) => unknown): void {
  handlers.set(name, handler as Callback)
}

async function onEvent({ id, name, args }: Extract<ToExtension, { type: 'event' }>): Promise<void> {
  try {
    const result = await handlers.get(name)?.(...args)
    if (id !== undefined) send({ type: 'reply', id, result })
  } catch (error) {
    reportError(error)
    if (id !== undefined) send({ type: 'reply', id })
  }
}

export function receive(messages: ToExtension[]): void {
  for (const message of messages) {
    if (message.type === 'event') {
      onEvent(message)
      continue
    }
    const caller = waiting.get(message.id)
    waiting.delete(message.id)
    if (message.error === undefined) caller?.resolve(message.result)
    else caller?.reject(new Error(message.error))
  }
}
