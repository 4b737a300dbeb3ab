import type { NativeWindow } from '../../windows/nativeWindow.ts'

const lastTyped = new WeakMap<NativeWindow, number>()

/** The user pressed a key in a page of this window. */
export function noteTyping(window: NativeWindow): void {
  lastTyped.set(window, performance.now())
}

/** In ms. */
export const sinceTypingInPages = (window: NativeWindow): number =>
  performance.now() - (lastTyped.get(window) ?? Number.NEGATIVE_INFINITY)
