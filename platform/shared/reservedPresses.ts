import { isModifier } from './heldKeys.ts'

/** Of a reserved press a document gets the modifiers, and the key only as it comes up. */
export interface ReservedPresses {
  /** To be told of every key, up or down. Gives at the end of such a press an event that knows the modifiers held with it. */
  endedBy(event: KeyboardEvent): KeyboardEvent | undefined
  /** The press that is about to end is known already. */
  forget(): void
}

export function watchReservedPresses(): ReservedPresses {
  /** The keys that have gone down here, and not up. */
  const down = new Set<string>()
  let last: KeyboardEvent | undefined
  // What comes up after that can have gone down elsewhere.
  addEventListener('blur', ({ target }) => {
    if (target !== window) return
    down.clear()
    last = undefined
  })

  return {
    endedBy(event) {
      const isUp = event.type === 'keyup'
      // A quick hand lets go of the modifiers first.
      if (isUp && isModifier(event.key)) return undefined
      const before = last
      last = event
      if (isUp) return down.delete(event.code) ? undefined : before
      down.add(event.code)
      return undefined
    },
    forget() {
      last = undefined
    },
  }
}
