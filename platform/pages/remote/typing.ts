import { TypingWatch } from '../../shared/typing.ts'
import type { NativeWindow } from '../../windows/nativeWindow.ts'
import type { FrameInUse } from '../frameInUse.ts'
import type { FrameDocument } from '../frames.ts'
import type { LivePage } from '../livePage.ts'

export interface UsersPlace {
  page: LivePage
  document: FrameDocument
  inUse: FrameInUse
}

/** Where in the pages of each window the user has last pressed a key or the mouse. */
export const usersPlaces = new WeakMap<NativeWindow, UsersPlace>()

const watches = new WeakMap<NativeWindow, TypingWatch>()

/** What the user types in the pages of a window. */
export function typingInPages(window: NativeWindow): TypingWatch {
  const watch = watches.get(window) ?? new TypingWatch()
  watches.set(window, watch)
  return watch
}
