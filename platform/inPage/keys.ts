import type { KeyInput } from '../../messages/tabs/pageEvents.ts'
import { beginsCharacterEntry, endCharacterEntry } from '../shared/characterEntry.ts'
import {
  afterPage,
  cancelAtEnd,
  isReserved,
  keepFromEngine,
  keyInputOf,
  plainKey,
  writesCharacter,
} from '../shared/engineKeys.ts'
import { isModifier } from '../shared/heldKeys.ts'
import { watchReservedPresses } from '../shared/reservedPresses.ts'
import { isProgramsKey } from './keyboardLoan.ts'
import { receive, send } from './line.ts'
import { keepTypedAhead } from './typedAhead.ts'
import type { BoundKey, FromConsole } from './wire.ts'

/** A page goes sooner once the next one's answer is there. */
const LAST_MOMENT = 2000

const MOUSE_KEYS: Record<number, string> = { 3: 'BrowserBack', 4: 'BrowserForward' }

/** Neither a part of another press nor a way out of the page or through its history. */
function isForPage({ key, altKey, ctrlKey, metaKey }: KeyboardEvent): boolean {
  if (isModifier(key) || /^(?:Escape|BrowserBack|BrowserForward)$/.test(key)) return false
  return !((altKey || ctrlKey || metaKey) && /^Arrow(?:Left|Right)$/.test(key))
}

/** It can be a shortcut, and writes nothing. */
const isCommand = (event: KeyboardEvent) =>
  event.type === 'keydown' &&
  (event.ctrlKey || event.metaKey) &&
  !isModifier(event.key) &&
  !writesCharacter(event)

/** Reports each key, and keeps from the engine and the page's fields what the browser has bound. */
export function watchKeys(atStart: readonly BoundKey[], secret: string, channel: string): void {
  let boundKeys = atStart
  let lastPress: KeyInput | undefined
  const reservedPresses = watchReservedPresses()
  const typedAhead = keepTypedAhead()
  receive('boundKeys', ({ keys }) => {
    boundKeys = keys
  })

  const boundTo = (event: KeyboardEvent, held = event) =>
    boundKeys.find(
      ({ key, control = false, shift = false, alt = false, meta = false }) =>
        control === held.ctrlKey &&
        shift === held.shiftKey &&
        alt === held.altKey &&
        meta === held.metaKey &&
        (key === event.key.toLowerCase() || key === plainKey(event)),
    )

  function report(event: KeyboardEvent, bound?: BoundKey): void {
    if (isProgramsKey(event)) return
    const input = keyInputOf(event)
    send({ type: 'key', input })
    if (bound || isCommand(event)) lastPress = input
    if (bound?.opensField) typedAhead.begin()
  }

  /** Calls back after the page, if that has not taken the press for itself. */
  function unlessTaken(event: KeyboardEvent, callBack: () => void): void {
    if (!isReserved(event)) {
      afterPage(event, () => !event.defaultPrevented && callBack())
      return
    }
    dispatchEvent(new Event(`${channel}-reloadKey`))
    const taken = new AbortController()
    const { signal } = taken
    addEventListener(`${channel}-taken`, () => taken.abort(), { signal })
    const end = () => {
      if (signal.aborted) return
      taken.abort()
      callBack()
    }
    afterPage(event, end)
    // For a page that stops the press for all other listeners.
    setTimeout(end)
  }

  function onKeyDown(event: KeyboardEvent): void {
    if (!isProgramsKey(event)) {
      reservedPresses.endedBy(event)
      if (typedAhead.takes(event)) return
    }
    const bound = boundTo(event)
    if (!bound && isForPage(event)) send({ type: 'userActs' })
    if (bound && beginsCharacterEntry(event)) endCharacterEntry(event)
    if (bound?.yields) unlessTaken(event, () => report(event, bound))
    else report(event, bound)
    if (bound?.isHidden) {
      event.preventDefault()
      event.stopImmediatePropagation()
    } else keepFromEngine(event, bound && !bound.yields)
  }

  function onKeyUp(event: KeyboardEvent): void {
    if (isProgramsKey(event)) return
    const held = reservedPresses.endedBy(event)
    if (held && boundTo(event, held)?.opensField) typedAhead.begin()
    report(event)
  }

  /** The two buttons at a mouse's side count as the keys of the same meaning. */
  function onMouseUp(event: MouseEvent): void {
    const key = MOUSE_KEYS[event.button]
    if (!key) return
    afterPage(event, () => {
      if (!event.defaultPrevented) report(new KeyboardEvent('keydown', { key, code: key }))
      event.preventDefault()
    })
  }

  // Once the next page's answer is there, the engine cuts the line.
  addEventListener('pagehide', event => {
    if (!event.isTrusted || !lastPress || Date.now() - lastPress.at > LAST_MOMENT) return
    console.debug(secret + JSON.stringify({ type: 'lastPress', input: lastPress } satisfies FromConsole))
  })
  // A page can make events of its own; only the user's press may run a command.
  addEventListener('keydown', event => event.isTrusted && onKeyDown(event), true)
  addEventListener('keyup', event => event.isTrusted && onKeyUp(event), true)
  addEventListener('mouseup', event => event.isTrusted && onMouseUp(event), true)
}

/**
 * With Control held the wheel would zoom the whole window. A listener that may cancel makes every page scroll less
 * smoothly, so it is there only while the key is down.
 */
export function keepWheelFromEngine(): void {
  const cancel = (event: WheelEvent) => {
    if (event.ctrlKey) cancelAtEnd(event)
  }
  let isHeld = false
  const follow = (isDown: boolean) => {
    if (isDown === isHeld) return
    isHeld = isDown
    if (isHeld) addEventListener('wheel', cancel, { capture: true, passive: false })
    else removeEventListener('wheel', cancel, { capture: true })
  }
  for (const type of ['keydown', 'keyup'] as const) {
    addEventListener(type, event => follow(event.ctrlKey), { capture: true, passive: true })
  }
  for (const type of ['mousemove', 'mouseover'] as const) {
    addEventListener(
      type,
      event => {
        // When the page moves under a resting pointer, as it does with each zoom, the event knows of no keys.
        const isReal = event.movementX !== 0 || event.movementY !== 0
        if (event.ctrlKey || isReal) follow(event.ctrlKey)
      },
      { capture: true, passive: true },
    )
  }
  receive('control', message => follow(message.isHeld))
}
