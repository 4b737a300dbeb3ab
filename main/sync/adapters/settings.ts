import { randomUUID } from 'node:crypto'
import { isDeepStrictEqual } from 'node:util'
import type { Json } from '../../../messages/define.ts'
import { asRecord } from '../../util/json.ts'
import { RULES } from '../collections/index.ts'
import { normShortcuts, type ShortcutList } from '../collections/profile.ts'
import { normSetting, SETTINGS } from '../collections/settings.ts'
import type { Adapter, ApplyResult, StoreState } from '../records.ts'

export interface SettingsStore {
  get(key: string): Json | undefined
  set(key: string, value: Json): void
}

export function createSettingsAdapters(settings: SettingsStore) {
  /** A settings file that was lost begins again without its mark, and its defaults are nobody's edits. */
  function store(): StoreState[] {
    const known = settings.get('syncMark')
    const id = typeof known === 'string' ? known : randomUUID()
    if (id !== known) settings.set('syncMark', id)
    return [{ id, changes: 0 }]
  }

  const local = (key: string): Json | undefined => normSetting(settings.get(key), key)

  /** A setting is never removed, and fields that the other computer does not know stay. */
  function write(key: string, value: Json): { seen: boolean; readback?: Json } {
    if (key !== 'filtering') {
      settings.set(key, value)
      return { seen: true }
    }
    const merged = { ...asRecord(settings.get(key)), ...asRecord(value) } as Json
    settings.set(key, merged)
    return { seen: true, readback: normSetting(merged, key) }
  }

  const ofSettings: Adapter = {
    ...RULES.settings,
    async snapshot({ sync }) {
      const sessions = store()
      const L = new Map<string, unknown>()
      for (const key of Object.keys(SETTINGS)) {
        if (settings.get(key) === undefined) continue
        const value = local(key)
        if (value === undefined) sync.runtime.counts.skipped++
        else L.set(key, value)
      }
      return { L, store: sessions }
    },
    async apply(changes) {
      const written: ApplyResult['written'] = new Map()
      for (const { k: key, v, deleted, local: seen } of changes) {
        if (deleted) written.set(key, { seen: false })
        else if (isDeepStrictEqual(local(key), seen)) written.set(key, write(key, v as Json))
      }
      return { written }
    },
  }

  /** Nothing while the tiles are the built-in ones. */
  function tiles(): ShortcutList | undefined {
    const items = settings.get('ntpShortcuts')
    return Array.isArray(items) ? normShortcuts({ items }) : undefined
  }

  const shortcuts: Adapter = {
    ...RULES.shortcuts,
    async snapshot() {
      const list = tiles()
      return { L: new Map(list && [['list', list]]), store: store() }
    },
    async apply([change]) {
      const written: ApplyResult['written'] = new Map()
      if (change?.deleted) written.set('list', { seen: false })
      else if (change && isDeepStrictEqual(tiles(), change.local)) {
        settings.set('ntpShortcuts', (change.v as ShortcutList).items)
        written.set('list', { seen: true })
      }
      return { written }
    },
  }
  return { settings: ofSettings, shortcuts }
}
