import type { LockedInput } from '../pageWorld/wire.ts'
import type { GuestEvent } from './guestWire.ts'

/**
 * Keys are among them because each press brings the keyboard from the guest to the window, and giving it back would end
 * the lock.
 */
const PASSED_ON = [
  'pointermove',
  'pointerdown',
  'pointerup',
  'mousemove',
  'mousedown',
  'mouseup',
  'click',
  'auxclick',
  'dblclick',
  'wheel',
  'keydown',
  'keyup',
] as const

const FIELDS = [
  ...['movementX', 'movementY', 'button', 'buttons', 'detail', 'deltaX', 'deltaY', 'deltaMode'],
  ...['key', 'code', 'keyCode', 'location', 'repeat', 'ctrlKey', 'shiftKey', 'altKey', 'metaKey'],
]

/**
 * After a press, also the one that allowed it, the keyboard may be on its way back to the guest, and ends the lock as it
 * arrives. Such a lock is taken once more; after the user's Escape the engine refuses that.
 */
const KEYBOARD_SETTLES = 1000
let retriesUntil = 0

const describe = (event: Event): LockedInput => ({
  type: event.type,
  init: Object.fromEntries(FIELDS.map(field => [field, Reflect.get(event, field)])),
})

function keepFromInterface(event: Event): void {
  event.stopPropagation()
  // The mouse's own events would not follow.
  if (!event.type.startsWith('pointer')) event.preventDefault()
}

export const holdsPointer = (element: HTMLElement | undefined): boolean =>
  element === document.pointerLockElement

/** Takes the mouse for a guest, which can't, and tells its events until the user or anybody else ends the lock. */
export async function lockPointer(element: HTMLElement, tell: (event: GuestEvent) => void): Promise<void> {
  if (holdsPointer(element)) return
  await element.requestPointerLock()
  const lock = new AbortController()
  const options = { capture: true, passive: false, signal: lock.signal }
  let isKeyboardWanted = false
  let isRetrying = false
  retriesUntil = performance.now() + KEYBOARD_SETTLES

  function passOn(event: Event): void {
    if (event.type === 'pointerdown') retriesUntil = performance.now() + KEYBOARD_SETTLES
    keepFromInterface(event)
    tell({ type: 'lockedInput', input: describe(event) })
  }

  /** A dialog or a field of the interface has opened, which needs the pointer too. */
  function onFocus({ target }: FocusEvent): void {
    if (target === element) return
    isKeyboardWanted = true
    unlockPointer(element)
  }

  /** A lock that ends at once is told twice, by its beginning and by its end. */
  function onChange(): void {
    if (isRetrying || holdsPointer(element)) return
    if (performance.now() > retriesUntil) {
      end()
      return
    }
    retriesUntil = 0
    isRetrying = true
    element.requestPointerLock().then(() => {
      isRetrying = false
    }, end)
  }

  function end(): void {
    lock.abort()
    tell({ type: 'pointerFreed' })
    if (isKeyboardWanted || !document.hasFocus() || element.style.visibility === 'hidden') return
    // It may count as the active element already.
    element.blur()
    element.focus()
  }

  for (const type of PASSED_ON) addEventListener(type, passOn, options)
  addEventListener('contextmenu', keepFromInterface, options)
  addEventListener('focusin', onFocus, options)
  document.addEventListener('pointerlockchange', onChange, options)
}

export function unlockPointer(element: HTMLElement | undefined): void {
  if (!holdsPointer(element)) return
  retriesUntil = 0
  document.exitPointerLock()
}
