import { type Callback, call, globals, handle, type Names, send } from './line.ts'

/** The manners that all of the extension API shares: a callback or else a promise, and event objects. */

export function withLastError(message: string, callback: () => unknown): void {
  const { runtime } = globals.chrome as { runtime: Names }
  Reflect.defineProperty(runtime, 'lastError', { get: () => ({ message }), configurable: true })
  try {
    callback()
  } finally {
    Reflect.deleteProperty(runtime, 'lastError')
  }
}

/** Gives a function the API's two forms. */
export const withCallback =
  (work: (...args: unknown[]) => Promise<unknown>) =>
  (...args: unknown[]): Promise<unknown> | undefined => {
    while (args.length > 0 && args.at(-1) === undefined) args.pop()
    const callback = typeof args.at(-1) === 'function' ? (args.pop() as Callback) : undefined
    const result = work(...args)
    if (!callback) return result
    result.then(
      value => (value === undefined ? callback() : callback(value)),
      (error: Error) => withLastError(error.message, callback),
    )
    return undefined
  }

export const method = (name: string) => withCallback((...args) => call(name, ...args))

export const methods = (namespace: string, names: readonly string[]): Names =>
  Object.fromEntries(names.map(name => [name, method(`${namespace}.${name}`)]))

/** One listener's fault does not keep the others from their turn. */
export function attempt(listener: Callback, args: unknown[]): unknown {
  try {
    return listener(...args)
  } catch (error) {
    reportError(error)
    return undefined
  }
}

const answerWith =
  (...answer: unknown[]) =>
  (...args: unknown[]) =>
    (args.findLast(arg => typeof arg === 'function') as Callback | undefined)?.(...answer)

/** An event object, and beside it its listeners with the further arguments that each was added with. */
export function makeListeners(onChange?: () => void) {
  const listeners = new Map<Callback, unknown[]>()
  const event = {
    addListener(listener: unknown, ...more: unknown[]): void {
      if (typeof listener !== 'function' || listeners.has(listener as Callback)) return
      listeners.set(listener as Callback, more)
      onChange?.()
    },
    removeListener(listener: Callback): void {
      if (listeners.delete(listener)) onChange?.()
    },
    hasListener: (listener: Callback) => listeners.has(listener),
    hasListeners: () => listeners.size > 0,
    addRules: answerWith([]),
    getRules: answerWith([]),
    removeRules: answerWith(),
  }
  const raise = (...args: unknown[]) => {
    for (const listener of [...listeners.keys()]) attempt(listener, args)
  }
  return { event, listeners, raise }
}

/** An event that the host raises. `hears` judges the filter that a listener was added with. */
export function makeEvent(name: string, hears?: (filter: unknown, first: unknown) => boolean) {
  const { event, listeners } = makeListeners(() => send({ type: 'listen', name }))
  handle(name, (...args) => {
    for (const [listener, [filter]] of [...listeners]) {
      if (hears?.(filter, args[0]) !== false) attempt(listener, args)
    }
  })
  return event
}

export const events = (
  namespace: string,
  names: readonly string[],
  hears?: Parameters<typeof makeEvent>[1],
): Names => Object.fromEntries(names.map(name => [name, makeEvent(`${namespace}.${name}`, hears)]))
