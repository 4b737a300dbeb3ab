import { join } from 'node:path'
import { createSettingsList } from '../../ext/settings/settingsList.ts'
import { isRecord, type Json } from '../../messages/define.ts'
import type { SettingChange } from '../../messages/settings.ts'
import { openStore, type Store } from '../util/store.ts'

/** Told of every change, and by whom it was made. */
type Follower = (change: SettingChange, origin: unknown) => void

const followers = new Set<Follower>()
const list = createSettingsList<Json>({})
let store: Store<Record<string, Json>>
let tellNotSaved: (() => void) | undefined

/** The profile's settings: the one copy that is written to the disk, and from which every window's copy comes. */
export const settings = {
  initialize(userDataPath: string): void {
    store = openStore({
      file: join(userDataPath, 'settings.json'),
      read: stored => (isRecord<Json>(stored) ? stored : undefined),
      empty: () => ({}),
      delay: 0,
      onError: error => {
        console.error('The settings could not be saved:', error)
        tellNotSaved?.()
      },
    })
    store.value = Object.assign(list.values, store.value)
  },

  list: list.values as Readonly<Record<string, Json>>,
  get: list.get,

  /** `origin` is the copy that the change comes from: it knows already. */
  set(key: string, value: Json | undefined, origin?: unknown): void {
    list.store(key, value)
    store.save()
    for (const tell of followers) tell({ key, value }, origin)
  },

  /** With a key: called at once and after each change of it. Without: called with the key of every change. */
  listen: list.listen,
}

/** Keeps copies of the settings in other processes up to date. */
export function followSettings(tell: Follower): void {
  followers.add(tell)
}

/** The store itself writes again with the next change, and at the end. */
export function onSettingsNotSaved(tell: () => void): void {
  tellNotSaved = tell
}
