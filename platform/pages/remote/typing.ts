import { TypingWatch } from '../../shared/typing.ts'
import type { NativeWindow } from '../../windows/nativeWindow.ts'
import type { LivePage } from '../livePage.ts'

/** The page of each window in which the user has last pressed a key or the mouse. */
export const pagesInUse = new WeakMap<NativeWindow, LivePage>()

const watches = new WeakMap<NativeWindow, TypingWatch>()

/** What the user types in the pages of a window. */
export function typingInPages(window: NativeWindow): TypingWatch {
  const watch = watches.get(window) ?? new TypingWatch()
  watches.set(window, watch)
  return watch
}
