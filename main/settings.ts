import { join } from 'node:path'
import type { Json } from '../messages/define.ts'
import type { SettingChange } from '../messages/settings.ts'
import { openStore, type Store } from './store.ts'

type Value = Json | undefined
type KeyListener = (value: Value) => void
type AnyListener = (key: string) => void

/** Told of every change, and by whom it was made. */
type Follower = (change: SettingChange, origin: unknown) => void

const followers = new Set<Follower>()
const listeners: ({ key: string; callback: KeyListener } | { key?: undefined; callback: AnyListener })[] = []
let store: Store<Record<string, Json>> | undefined

const isRecord = (value: unknown): value is Record<string, Json> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

function opened(): Store<Record<string, Json>> {
  if (!store) throw new Error('The settings are not loaded yet')
  return store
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

/** The profile's settings: the one copy that is written to the disk, and from which every window's copy comes. */
export const settings = {
  initialize(userDataPath: string): void {
    store = openStore({
      file: join(userDataPath, 'settings.json'),
      read: stored => (isRecord(stored) ? stored : undefined),
      empty: () => ({}),
      delay: 0,
    })
  },

  get list(): Readonly<Record<string, Json>> {
    return opened().value
  },

  get(key: string): Value {
    const { value } = opened()
    return Object.hasOwn(value, key) ? value[key] : undefined
  },

  /** `origin` is the copy that the change comes from: it knows already. */
  set(key: string, value: Value, origin?: unknown): void {
    const current = opened()
    if (value === undefined) delete current.value[key]
    else current.value[key] = value
    current.save()
    for (const listener of [...listeners]) {
      if (listener.key === undefined) listener.callback(key)
      else if (listener.key === key) listener.callback(value)
    }
    for (const tell of followers) tell({ key, value }, origin)
  },

  /** With a key: called at once and after each change of it. Without: called with the key of every change. */
  listen,
}

/** Keeps copies of the settings in other processes up to date. */
export function followSettings(tell: Follower): void {
  followers.add(tell)
}
