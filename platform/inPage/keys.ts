import { cancelAtEnd, keepFromEngine, plainKey } from '../shared/engineKeys.ts'
import { receive, send } from './line.ts'
import type { BoundKey } from './wire.ts'

/** Reports each key before the page sees it, and keeps from the engine and its fields what the browser has bound. */
export function watchKeys(atStart: readonly BoundKey[]): void {
  let boundKeys = atStart
  receive('boundKeys', ({ keys }) => {
    boundKeys = keys
  })

  const isBound = (event: KeyboardEvent) =>
    boundKeys.some(
      ({ key, control = false, shift = false, alt = false, meta = false }) =>
        control === event.ctrlKey &&
        shift === event.shiftKey &&
        alt === event.altKey &&
        meta === event.metaKey &&
        (key === event.key.toLowerCase() || key === plainKey(event)),
    )

  function onKey(event: KeyboardEvent): void {
    // A page can make key events of its own; only the user's press may run a command.
    if (!event.isTrusted) return
    send({
      type: 'key',
      input: {
        type: event.type === 'keydown' ? 'keyDown' : 'keyUp',
        key: event.key,
        code: event.code,
        isAutoRepeat: event.repeat,
        alt: event.altKey,
        shift: event.shiftKey,
        control: event.ctrlKey,
        meta: event.metaKey,
      },
    })
    if (event.type === 'keydown') keepFromEngine(event, isBound(event))
  }

  addEventListener('keydown', onKey, true)
  addEventListener('keyup', onKey, true)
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
