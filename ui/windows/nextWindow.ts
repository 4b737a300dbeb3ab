import type { PressedKey } from '../../ext/keyMap/combination.ts'
import { ENTER, ERASE } from '../../messages/windows/keys.ts'
import type { TypedAhead } from '../../messages/windows/windows.ts'
import { ipc } from '../util/ipc.ts'
import { createTurns } from '../util/turns.ts'
import { webviews } from '../webviews/webviews.ts'

/** Afterwards the new window has the keyboard, or will not get it. On a busy computer its page takes seconds. */
const HAND_OVER_LIMIT = 5000
/** After that the user may have pressed it again in the new window. */
const ENTER_LIMIT = 1000

/** Until then, what is typed here is meant for the window that the user has asked for. */
let handsOverUntil = 0
/** What is typed after Enter is for the page that it opens, and comes too early for that, unless a field opens before. */
let isEntered = false
/** What comes after Enter waits with it. */
const inTurn = createTurns()
/** How much was typed into the interface. What the page got before may come later. */
let handedOver = 0
/** Whether another window or a page has got the keyboard since. */
let hasLeft = false

const end = () => {
  handsOverUntil = 0
}

/** Half an address must not open: Enter waits until the page has handed on its letters. False if that takes long. */
export async function hasHandedOn(tabId: string | null, pressed: number): Promise<boolean> {
  const answer = tabId === null ? undefined : webviews.callAsync(tabId, 'executeJavaScript', '0')
  // What comes after it must not wait for a page that hangs.
  const limit = new Promise(resolve => setTimeout(resolve, pressed + ENTER_LIMIT - performance.now(), true))
  return (await Promise.race([answer, limit])) !== true
}

function enter(): void {
  isEntered = true
  const pressed = performance.now()
  inTurn(async () => {
    const isWhole = await hasHandedOn(webviews.selectedId, pressed)
    if (isWhole) ipc.send('typeInNewWindow', { text: ENTER, overtakenBy: 0 })
  })
}

/** What the user types and presses here while the window that they have asked for is still being made. */
export const nextWindow = {
  isAwaited: (): boolean => performance.now() < handsOverUntil,

  /** `typed` has come before this. */
  begin(typed: readonly TypedAhead[]): void {
    handsOverUntil = performance.now() + HAND_OVER_LIMIT
    isEntered = false
    handedOver = 0
    hasLeft = false
    for (const each of typed) ipc.send('typeInNewWindow', each)
  },

  type(text: string): void {
    if (isEntered) return
    if (text === ENTER) {
      enter()
      return
    }
    inTurn(() => {
      ipc.send('typeInNewWindow', { text, overtakenBy: 0 })
      handedOver = Math.max(0, handedOver + (text === ERASE ? -1 : 1))
    })
  },

  /** A letter that the page before still got. */
  typeLate(text: string): void {
    ipc.send('typeInNewWindow', { text, overtakenBy: handedOver })
  },

  press({ key, alt, shift, control, meta }: PressedKey, opensField: boolean): void {
    if (opensField) isEntered = false
    inTurn(() => {
      if (opensField) handedOver = 0
      ipc.send('pressInNewWindow', { key, alt, shift, control, meta })
    })
  },
}

/** What is typed after coming back is for this window. Until then a busy page may still have letters for the new one. */
export function watchNextWindow(): void {
  addEventListener('blur', () => {
    hasLeft = true
  })
  addEventListener('focus', () => hasLeft && end())
  addEventListener('pointerdown', end, true)
  addEventListener('focusin', ({ target }) => webviews.isPage(target) && end())
  // The page here has given up the keyboard for it, and may not have been told that this window has it again.
  ipc.on('nextWindowClosed', () => {
    end()
    webviews.focusUnlessTaken()
  })
}
