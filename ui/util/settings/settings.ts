import { createSettingsList } from '../../../ext/settings/settingsList.ts'
import type { Json } from '../../../messages/define.ts'
import { ipc, startRecord } from '../ipc.ts'

const { get, store, listen } = createSettingsList<Json>({ ...startRecord.settings })
/** Own changes, by key, that the main process has not confirmed yet. */
const unconfirmed = new Map<string, number>()

/** This window's copy of the settings. */
export const settings = {
  get,

  set(key: string, value: Json | undefined): void {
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
