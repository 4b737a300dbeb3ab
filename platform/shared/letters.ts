import { ENTER, ERASE, type LetterKeeper, PASTE, SELECT_ALL } from '../../messages/windows/keys.ts'
import { plainKey, writesCharacter } from './engineKeys.ts'
import { isCharacter } from './heldKeys.ts'

function keep(event: Event): void {
  event.preventDefault()
  event.stopImmediatePropagation()
}

/**
 * Keeps what the user types from the field that has the keyboard when it is meant for another one. The result is to be
 * told of such keys, and answers whether it has kept one.
 */
export function keepLetters({ rememberFocus, onText }: LetterKeeper): (event: KeyboardEvent) => boolean {
  /** Outside of a field, only the press of the next key tells which letter an accent has made. */
  let isAccentOpen = false
  let isPressAwaited = false
  let endComposing = () => {}
  addEventListener(
    'keypress',
    event => {
      if (!isPressAwaited || !event.isTrusted) return
      isPressAwaited = false
      keep(event)
      onText(event.key)
    },
    true,
  )

  /** Letters of several keys are put together in a field, whatever becomes of their keys: this gives them one. */
  function composeAside(): void {
    const giveFocusBack = rememberFocus()
    const field = document.createElement('textarea')
    // Nobody is to take it for the place where the user has gone.
    field.addEventListener('focusin', event => event.stopPropagation())
    Object.assign(field.style, { position: 'fixed', width: '1px', height: '1px', opacity: '0' })
    document.documentElement.append(field)
    field.focus({ preventScroll: true })

    function end(): void {
      // The field loses the focus by this, too.
      if (endComposing !== end) return
      endComposing = () => {}
      if (document.activeElement === field) giveFocusBack()
      field.remove()
      if (field.value) onText(field.value)
    }
    endComposing = end
    for (const type of ['blur', 'compositionend']) field.addEventListener(type, end)
    field.addEventListener('keyup', ({ isComposing }) => isComposing || end())
  }

  return event => {
    const { key, ctrlKey, metaKey, altKey, shiftKey, isComposing } = event
    if ((ctrlKey || metaKey || altKey) && !writesCharacter(event)) {
      const command = altKey || shiftKey ? '' : plainKey(event)
      if (!/^[avx]$/.test(command)) return false
      // There is nothing to cut yet where the letters go, but what is selected here must stay.
      keep(event)
      if (command === 'a') onText(SELECT_ALL)
      else if (command === 'v') onText(PASTE)
      return true
    }
    // The engine calls a key so that a way of writing has taken.
    if (key === 'Process') {
      event.stopImmediatePropagation()
      if (!isComposing) composeAside()
      return true
    }
    // The keyboard may have moved in the middle of a letter.
    endComposing()
    const isLetter = isCharacter(key)
    if (!isLetter && !['Dead', 'Backspace', 'Enter'].includes(key)) return false
    isPressAwaited = isLetter && isAccentOpen
    isAccentOpen = key === 'Dead'
    if (isPressAwaited) {
      event.stopImmediatePropagation()
      return true
    }
    keep(event)
    if (isLetter) onText(key)
    else if (key === 'Backspace') onText(ERASE)
    else if (key === 'Enter') onText(ENTER)
    return true
  }
}
