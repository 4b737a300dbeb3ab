/** The settings as one process or page has them, with everybody there who wants to know of changes. */
export interface SettingsList<Value> {
  readonly values: Record<string, Value>
  get(key: string): Value | undefined
  /** Stores a value, or removes the key without one, and tells the listeners. */
  store(key: string, value: Value | undefined): void
  /** Called at once, and after each change of the key. */
  listen(key: string, callback: (value: Value | undefined) => void): void
  /** Called with the key of every change. */
  listen(callback: (key: string) => void): void
}

type Listener<Value> = [key: string, callback: (value: Value | undefined) => void] | [(key: string) => void]

export function createSettingsList<Value>(values: Record<string, Value>): SettingsList<Value> {
  const listeners: Listener<Value>[] = []

  const get = (key: string) => (Object.hasOwn(values, key) ? values[key] : undefined)

  return {
    values,
    get,
    store(key, value) {
      if (value === undefined) delete values[key]
      else values[key] = value
      for (const [wanted, callback] of [...listeners]) {
        if (typeof wanted === 'function') wanted(key)
        else if (wanted === key) callback?.(value)
      }
    },
    listen(...listener: Listener<Value>) {
      listeners.push(listener)
      const [key, callback] = listener
      if (typeof key === 'string') callback?.(get(key))
    },
  }
}
