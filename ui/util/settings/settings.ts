import type { Json } from '../../../messages/define.ts'
import { ipc, startRecord } from '../ipc.ts'

type Value = Json | undefined
type KeyListener = (value: Value) => void
type AnyListener = (key: string) => void

const list: Record<string, Json> = { ...startRecord.settings }
const listeners: ({ key: string; callback: KeyListener } | { key?: undefined; callback: AnyListener })[] = []
/** Own changes, by key, that the main process has not confirmed yet. */
const unconfirmed = new Map<string, number>()

function store(key: string, value: Value): void {
  if (value === undefined) delete list[key]
  else list[key] = value
  for (const listener of [...listeners]) {
    if (listener.key === undefined) listener.callback(key)
    else if (listener.key === key) listener.callback(value)
  }
}

function listen(key: string, callback: KeyListener): void
function listen(callback: AnyListener): void
function listen(...[first, callback]: [string, KeyListener] | [AnyListener, undefined?]): void {
  if (typeof first !== 'string') {
    listeners.push({ callback: first })
    return
  }
  listeners.push({ key: first, callback: callback! })
  callback!(settings.get(first))
}

/** This window's copy of the settings. */
export const settings = {
  get list(): Readonly<Record<string, Json>> {
    return list
  },

  get: (key: string): Value => (Object.hasOwn(list, key) ? list[key] : undefined),

  set(key: string, value: Value): void {
    unconfirmed.set(key, (unconfirmed.get(key) ?? 0) + 1)
    ipc
      .invoke('settingChanged', { key, value })
      .catch(error => console.error(`The setting ${key} could not be saved:`, error))
      .finally(() => {
        const left = (unconfirmed.get(key) ?? 1) - 1
        if (left > 0) unconfirmed.set(key, left)
        else unconfirmed.delete(key)
      })
    store(key, value)
  },

  /** With a key: called at once and after each change of it. Without: called with the key of every change. */
  listen,
}

// The value that reaches the main process last wins everywhere. Until it has confirmed ours, what it forwards from
// another window arrived there before ours.
ipc.on('settingChanged', ({ key, value }) => {
  if (!unconfirmed.has(key)) store(key, value)
})
