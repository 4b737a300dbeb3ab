import { listen, page, send } from './line.ts'
import type { EntryState } from './wire.ts'

/** The engine keeps no more entries. */
const MAX_STATES = 50

/** A page that gets a text where it has left a date would break. */
function isPlain(value: unknown): boolean {
  if (typeof value !== 'object' || value === null) return true
  const isKnown = Array.isArray(value) || Object.getPrototypeOf(value) === Object.prototype
  return isKnown && Object.values(value).every(isPlain)
}

/**
 * Remembers what the page notes for itself in the history, also with the entries that it has left. After a look from
 * another world, the engine would answer the page with what it had noted before.
 */
export function rememberStates(): void {
  const { navigation } = window
  if (window !== page || !navigation) return
  /** As JSON, by the keys of the entries. */
  const states = new Map<string, string>()

  function note(): void {
    const { key = '' } = navigation.currentEntry ?? {}
    states.delete(key)
    try {
      const { state } = history
      if (state !== null && isPlain(state)) states.set(key, JSON.stringify(state))
    } catch {
      // It leads back to itself.
    }
    if (states.size > MAX_STATES) states.delete(states.keys().next().value!)
  }

  function all(): Record<number, EntryState> {
    const active = navigation.currentEntry?.index ?? 0
    return Object.fromEntries(
      navigation.entries().flatMap(({ key, index, url }) => {
        const json = states.get(key)
        return json && url ? [[index - active, { url, json }]] : []
      }),
    )
  }

  navigation.addEventListener('navigate', ({ navigationType }) => {
    // Many a page notes at each turn of the wheel how far it is read.
    if (navigationType !== 'replace') note()
  })
  listen(({ type }) => {
    if (type !== 'tellStates') return
    note()
    send({ type: 'states', states: all() })
  })
}
