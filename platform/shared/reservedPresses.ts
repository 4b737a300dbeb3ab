import type { ReservedPresses } from '../../messages/windows/keys.ts'
import { isModifier } from './heldKeys.ts'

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
