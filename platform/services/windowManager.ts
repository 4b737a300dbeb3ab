import { randomInt } from 'node:crypto'
import { setTimeout as sleep } from 'node:timers/promises'
import { swallow } from '../debug.ts'
import type { Session } from '../protocol/session.ts'
import type { NativeWindow } from '../windows/nativeWindow.ts'
import { type Display, type WindowIcon, withDisplay } from './x11Display.ts'

/** One of ours, or one that the engine shows for us. */
export type ManagedWindow = Pick<NativeWindow, 'session' | 'evaluate'>

/**
 * What the engine can't do with a window, asked of the desktop's window manager; on a desktop without X11 nothing
 * happens. It holds for the native window, which a restart of the engine replaces: do it at every "loaded".
 */
export const windowManager = {
  setAlwaysOnTop: (window: ManagedWindow, isOnTop: boolean): Promise<void> =>
    act(async display => {
      await display.setState(await nativeId(display, window), 'ABOVE', isOnTop)
    }),

  /** Keeps a window above its parent. As long as a modal one is open, the parent can't be used. */
  setParent: (window: NativeWindow, parent: NativeWindow, isModal = false): Promise<void> =>
    act(async display => {
      const id = await nativeId(display, window)
      await display.setParent(id, await nativeId(display, parent))
      await display.setState(id, 'MODAL', isModal)
    }),

  /** A window is found only after a moment, in which one that closes would still be seen. */
  findAhead: async (window: NativeWindow): Promise<void> => {
    if (!knownIds.has(window.session)) await act(display => nativeId(display, window))
  },

  /** Whether the window, or a dialog of it, has the keyboard, of which a crashed page can't tell; nothing where the desktop can't either. */
  isActive: (window: NativeWindow): Promise<boolean | undefined> =>
    act(async display => display.isActive(await nativeId(display, window))),

  /** Takes a window out of sight for good, while its pages run on. */
  hide: (window: NativeWindow): Promise<void> =>
    act(async display => display.withdraw(await nativeId(display, window))),

  /** Makes a window one of an own kind in the task bar. Ends with the native window. */
  setIdentity: (window: NativeWindow, name: string, icon?: WindowIcon): Promise<void> =>
    windowManager.whileOpen(window, async (display, id, end) => {
      await display.setClass(id, name)
      if (icon) await display.keepIcon(id, icon, end)
    }),

  /** For what goes on until the `end` of the native window. */
  whileOpen: (
    window: NativeWindow,
    how: (display: Display, id: number, end: Promise<void>) => Promise<void>,
  ): Promise<void> =>
    act(async display => {
      const end = endOf(window)
      await how(display, await nativeId(display, window), end)
    }),
}

const endOf = ({ session }: ManagedWindow) => new Promise<void>(resolve => session.onEnd(() => resolve()))

const act = async <Result>(how: (display: Display) => Promise<Result>): Promise<Result | undefined> =>
  process.platform === 'linux' ? withDisplay(how) : undefined

const LOOK_EVERY = 20
const APPEARS_WITHIN = 3000

/** By page session, which ends with its native window. */
const knownIds = new WeakMap<Session, Promise<number>>()

function nativeId(display: Display, window: ManagedWindow): Promise<number> {
  const { session } = window
  const known = knownIds.get(session)
  if (known) return known
  const id = find(display, window)
  knownIds.set(session, id)
  id.catch(() => knownIds.delete(session))
  return id
}

/** A random number in letters without width: it stands in the window's title for a moment, and nobody sees it. */
const invisibleMark = () =>
  randomInt(2 ** 32)
    .toString(2)
    .padStart(32, '0')
    .replaceAll('0', '\u200b')
    .replaceAll('1', '\u200c')

async function find(display: Display, window: ManagedWindow): Promise<number> {
  const mark = invisibleMark()
  try {
    for (const started = Date.now(); Date.now() - started < APPEARS_WITHIN; await sleep(LOOK_EVERY)) {
      // Again each time: the page can have written a new title meanwhile.
      await window.evaluate(`if (!document.title.endsWith('${mark}')) document.title += '${mark}'`)
      const id = await display.findByTitle(mark)
      if (id !== undefined) return id
    }
    throw new Error('The window manager does not know this window')
  } finally {
    await window.evaluate(`document.title = document.title.replace('${mark}', '')`).catch(swallow)
  }
}
