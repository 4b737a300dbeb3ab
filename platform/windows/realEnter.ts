import { setImmediate as whenAllIsRead } from 'node:timers/promises'
import type { NativeWindow } from './nativeWindow.ts'

/** A busy page comes to it that late. */
const COUNTS_FOR = 2000

const pressedAt = new WeakMap<NativeWindow, number>()

/** To be told by somebody else than a page's process, which could pretend it. */
export function noteEnter(window: NativeWindow): void {
  pressedAt.set(window, performance.now())
}

/** Whether the user has really pressed Enter in a window. Each press counts once. */
export async function takeEnter(window: NativeWindow): Promise<boolean> {
  await whenAllIsRead()
  const at = pressedAt.get(window) ?? Number.NEGATIVE_INFINITY
  pressedAt.delete(window)
  return performance.now() - at < COUNTS_FOR
}
