import type { Json } from '../../messages/define.ts'
import { askProgram, onNotice } from './program.ts'

type Value = Json | undefined
type KeyListener = (value: Value) => void
type AnyListener = (key?: string) => void

let list: Record<string, Json> = {}
let isLoaded = false
const onLoadCallbacks: (() => void)[] = []
const onSavedCallbacks: (() => void)[] = []
const listeners: ({ key: string; callback: KeyListener } | { key?: undefined; callback: AnyListener })[] = []
/** Own changes, by key, that the main copy does not have yet. */
const unsaved = new Map<string, number>()

const read = (from: Record<string, Json>, key: string): Value =>
  Object.hasOwn(from, key) ? from[key] : undefined

const write = (to: Record<string, Json>, key: string, value: Value) => {
  if (value === undefined) delete to[key]
  else to[key] = value
}

function receive(settings: Record<string, Json>): void {
  const before = list
  list = { ...settings }
  // A list that left before an own change arrived must not undo it.
  for (const key of unsaved.keys()) write(list, key, read(before, key))

  const wasLoaded = isLoaded
  const current = [...listeners]
  isLoaded = true
  for (const callback of onLoadCallbacks.splice(0)) callback()
  for (const { key, callback } of current) {
    if (key === undefined) callback()
    else if (!wasLoaded || !isSame(read(before, key), read(list, key))) callback(read(list, key))
  }
}

const isSame = (one: Value, other: Value): boolean => JSON.stringify(one) === JSON.stringify(other)

function listen(key: string, callback: KeyListener): void
function listen(callback: AnyListener): void
function listen(...[first, callback]: [string, KeyListener] | [AnyListener, undefined?]): void {
  if (typeof first !== 'string') {
    listeners.push({ callback: first })
    return
  }
  listeners.push({ key: first, callback: callback! })
  if (isLoaded) callback!(read(list, first))
}

/** The settings as a page of the browser's own has them: it asks for them, and they arrive a moment later. */
export const settings = {
  /** Called at once, or as soon as the settings are here. */
  onLoad(callback: () => void): void {
    if (isLoaded) callback()
    else onLoadCallbacks.push(callback)
  },

  /** Called as soon as the program has all changes of this page. */
  onSaved(callback: () => void): void {
    if (unsaved.size === 0) callback()
    else onSavedCallbacks.push(callback)
  },

  get(key: string, callback: KeyListener): void {
    settings.onLoad(() => callback(read(list, key)))
  },

  set(key: string, value: Value): void {
    write(list, key, value)
    unsaved.set(key, (unsaved.get(key) ?? 0) + 1)
    askProgram({ message: 'setSetting', key, value })
    for (const listener of [...listeners]) {
      if (listener.key === undefined) listener.callback(key)
      else if (listener.key === key) listener.callback(value)
    }
  },

  /**
   * With a key: called with its value as soon as it is known, and after each change of it. Without: called after
   * each change, with the key when this page made it.
   */
  listen,
}

onNotice(notice => {
  if (notice.message === 'receiveSettingsData') receive(notice.settings)
  if (notice.message !== 'settingSaved') return
  const left = (unsaved.get(notice.key) ?? 1) - 1
  if (left > 0) unsaved.set(notice.key, left)
  else unsaved.delete(notice.key)
  if (unsaved.size === 0) for (const callback of onSavedCallbacks.splice(0)) callback()
})
askProgram({ message: 'getSettingsData' })
