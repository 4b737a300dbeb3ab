import { EDIT_COMMANDS, ENTER, PASTE } from '../../messages/windows/keys.ts'
import { keepLetters } from '../shared/letters.ts'
import { receive, send } from './line.ts'
import { rememberFocus } from './place.ts'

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
  let taken: string[] = []
  const keep = keepLetters({
    rememberFocus,
    onText(text) {
      // Of typed letters the first ones can have gone elsewhere: only what is pasted is a whole address.
      const isTooEarly = text === ENTER && taken.join('') !== PASTE
      if (isTooEarly || taken.at(-1) === ENTER) return
      taken.push(text)
      send({ type: 'typedAhead', text })
    },
  })
  const end = () => {
    until = 0
    taken = []
  }
  addEventListener('focus', event => event.target === window && end(), true)
  addEventListener('pointerdown', end, { capture: true, passive: true })
  receive('returnTypedAhead', () => {
    const texts = taken.filter(text => text !== ENTER)
    end()
    for (const text of texts) document.execCommand(EDIT_COMMANDS[text] ?? 'insertText', false, text)
  })

  return {
    begin() {
      if (performance.now() > until) end()
      until = performance.now() + HAND_OVER_LIMIT
    },
    takes(event) {
      if (event.key === 'Escape') end()
      return event.timeStamp <= until && keep(event)
    },
  }
}
