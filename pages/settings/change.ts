import { isRecord, type Json } from '../../messages/define.ts'
import { settings } from '../shared/settings.ts'

type Value = Json | undefined

let changing: string | undefined

/** Saves what the user has just set in this page. */
export function change(key: string, value: Value): void {
  changing = key
  settings.set(key, value)
  changing = undefined
}

/**
 * Shows a setting now and after each change from elsewhere. The user's own changes stand in the page already, and
 * drawing them again would take a half-typed text away.
 */
export function follow(key: string, show: (value: Value) => void): void {
  settings.listen(key, value => {
    if (changing !== key) show(value)
  })
}

export const asRecord = (value: Value): Record<string, Json | undefined> =>
  isRecord<Json>(value) ? value : {}

/** Changes one field of a setting that is a record; without a value the field is removed. */
export function changeField(key: string, field: string, value: Value): void {
  settings.get(key, stored => change(key, { ...asRecord(stored), [field]: value }))
}
