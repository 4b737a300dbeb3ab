import { send } from './line.ts'

/** By then the interface has taken the keyboard, or does not want it. */
const HAND_OVER_LIMIT = 1000

interface TypedAhead {
  /** The keyboard is on its way to a field of the interface. */
  begin(): void
  /** Keeps a press from the page if it was meant for that field. */
  takes(event: KeyboardEvent): boolean
}

/** Keys queue up in a busy page, also those that the user types for the address bar that they have just asked for. */
export function keepTypedAhead(): TypedAhead {
  let until = 0
  const end = () => {
    until = 0
  }
  addEventListener('focus', event => event.target === window && end())
  addEventListener('pointerdown', end, { capture: true, passive: true })

  return {
    begin() {
      until = performance.now() + HAND_OVER_LIMIT
    },
    takes(event) {
      const { key, ctrlKey, metaKey, timeStamp } = event
      if (key === 'Escape') end()
      const isCharacter = [...key].length === 1
      const isTyping = isCharacter || key === 'Backspace' || key === 'Enter'
      if (timeStamp > until || ctrlKey || metaKey || !isTyping) return false
      event.preventDefault()
      event.stopImmediatePropagation()
      // Enter is not handed on: a page's process must not be able to open an address as if the user had.
      if (key !== 'Enter') send({ type: 'typedAhead', text: isCharacter ? key : '\b' })
      return true
    },
  }
}
