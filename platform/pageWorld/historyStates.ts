import { listen, page, send } from './line.ts'

/** A page that gets a text where it has left a date would break. */
function isPlain(value: unknown): boolean {
  if (typeof value !== 'object' || value === null) return true
  const isKnown = Array.isArray(value) || Object.getPrototypeOf(value) === Object.prototype
  return isKnown && Object.values(value).every(isPlain)
}

/**
 * Tells what the page has noted for itself in the history, whenever it leaves an entry. After a look from another world,
 * the engine would answer the page with what it had noted before.
 */
export function tellStates(): void {
  const { navigation } = window
  if (window !== page || !navigation) return

  function tell(): void {
    const { key = '' } = navigation.currentEntry ?? {}
    let json: string | undefined
    try {
      const { state } = history
      if (state !== null && isPlain(state)) json = JSON.stringify(state)
    } catch {
      // It leads back to itself.
    }
    send({ type: 'entryState', key, json })
  }

  navigation.addEventListener('navigate', ({ navigationType, destination }) => {
    // Many a page notes at each turn of the wheel how far it is read. As the page goes, it is asked.
    if (navigationType !== 'replace' && destination.sameDocument) tell()
  })
  listen(({ type }) => type === 'tellState' && tell())
}
