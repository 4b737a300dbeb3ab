import { beginsCharacterEntry, endCharacterEntry } from '../shared/characterEntry.ts'
import { keepFromEngine } from '../shared/engineKeys.ts'
import type { FromPage } from './wire.ts'

/** Keeps Chromium's own commands from running while the interface has the keyboard. */
export function keepKeysFromEngine(send: (message: FromPage) => void): void {
  let isHeld = false
  const follow = (isDown: boolean) => {
    if (isDown === isHeld) return
    isHeld = isDown
    // The pages must know it too: the wheel over one of them would zoom the whole window.
    send({ type: 'control', isHeld })
  }
  addEventListener(
    'keydown',
    event => {
      follow(event.ctrlKey)
      if (!event.isTrusted) return
      if (beginsCharacterEntry(event)) endCharacterEntry(event)
      keepFromEngine(event)
    },
    true,
  )
  addEventListener('keyup', event => follow(event.ctrlKey), true)
  addEventListener('blur', () => {
    // The key may still be down, now for a page. Each page finds out by itself when it no longer is.
    isHeld = false
  })
  const keepWheel = (event: WheelEvent) => {
    if (event.ctrlKey) event.preventDefault()
  }
  addEventListener('wheel', keepWheel, { capture: true, passive: false })
}
