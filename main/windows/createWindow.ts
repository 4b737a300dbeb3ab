import type { NoticeData, ToWindow } from '../../messages/index.ts'
import { swallow } from '../../platform/debug.ts'
import { platform } from '../../platform/index.ts'
import type { NativeWindow } from '../../platform/windows/nativeWindow.ts'
import { userDataPath } from '../util/program.ts'
import { keepOnTop } from './alwaysOnTop.ts'
import { session } from './session.ts'
import { fitInto, readWindowBounds } from './windowBounds.ts'
import { startRecordFor, tabStateRelay } from './windowStart.ts'
import { saveWindowBounds, type WindowEntry, windows } from './windows.ts'

const FIRST_SIZE = { x: 0, y: 0, width: 1280, height: 800 }
const MINIMUM_SIZE = { width: process.platform === 'win32' ? 400 : 320, height: 350 }

let lastId = 0
let whenLastCloses: () => void = () => {}
let showFirst: () => void
/** Settles when the program has a window that can show something. */
export const firstWindow = new Promise<void>(resolve => {
  showFirst = resolve
})

/** Counts a window that is no browser window as the first one too. */
export const mayBeFirst = (win: NativeWindow): void => void win.once('loaded', showFirst)

export interface CreateWindowOptions {
  /** The task that the window shows. */
  initialTask?: string
  /** The window in which the user has asked for this one keeps the keyboard until this one can take it. */
  waitsForKeyboard?: boolean
  /** It comes in place of all windows. */
  isReload?: boolean
}

export function createWindow({
  initialTask,
  waitsForKeyboard,
  isReload = false,
}: CreateWindowOptions = {}): NativeWindow {
  const saved = readWindowBounds(userDataPath)
  const id = String(++lastId)
  const win = platform.windows.create({
    bounds: saved ?? FIRST_SIZE,
    isMaximized: saved?.maximized ?? true,
    minimumSize: MINIMUM_SIZE,
    waitsForKeyboard,
    startRecord: () => startRecordFor(entry, { initialTask, isLaunch: id === '1', isReload }),
  })
  const entry: WindowEntry = { id, win, state: {} }
  windows.add(entry)
  relayState(entry)
  keepOnScreen(win)
  win.on('loaded', () => keepOnTop(win))
  mayBeFirst(win)
  win.onClose(async () => {
    saveWindowBounds()
    await session.saveFrom(win)
    entry.closed = true
  })
  win.once('closed', () => {
    entry.closed = true
    const left = windows.remove(entry)
    tabStateRelay.windowClosed(id)
    if (left === 0) whenLastCloses()
  })
  return win
}

/** The interface follows what happens to its native window. */
function relayState({ win, state }: WindowEntry): void {
  const keepTime = () => {
    state.lastFocused = Date.now()
  }
  // A new window can be in front before it is known by its number.
  win.once('focus', keepTime)
  win.on('front', keepTime)
  win.on('focus', () => {
    if (!state.isMinimized) win.send('windowFocus')
    win.send('focus')
  })
  win.on('reservedKey', ({ key, alt = false, shift = false, control = false, meta = false }) =>
    win.send('reservedKey', { key, alt, shift, control, meta }),
  )
  win.on('reloadRefused', () => win.send('reloadTab'))
  win.on('blur', () => win.send('blur'))
  win.on('state', now => {
    state.isMinimized = now === 'minimized'
  })
  relayNativeState(win)
}

/** The page of a window without a system frame draws its buttons by this. */
export function relayNativeState(win: NativeWindow): void {
  win.on('state', (now, before) => {
    if (before === 'fullscreen') win.send('leave-full-screen')
    if (before === 'maximized' && now !== 'minimized') win.send('unmaximize')
    if (now === 'maximized') win.send('maximize')
    if (now === 'minimized') win.send('minimize')
    if (now === 'fullscreen') win.send('enter-full-screen')
  })
  win.on('loaded', () => {
    if (win.state === 'maximized') win.send('maximize')
    if (win.state === 'fullscreen') win.send('enter-full-screen')
  })
}

/** A display that was there yesterday can be gone: the window comes back into the nearest one. */
function keepOnScreen(win: NativeWindow): void {
  win.once('loaded', () => {
    if (win.state !== 'normal' || !win.workArea) return
    const { x, y, width, height } = win.bounds
    const fitting = fitInto(win.workArea, win.bounds)
    const isInside =
      x === fitting.x && y === fitting.y && width === fitting.width && height === fitting.height
    if (!isInside) win.setBounds(fitting).catch(swallow)
  })
}

/** Sends to a window, or without one to the current window, which is opened when there is none. */
export function sendIPCToWindow<Name extends keyof ToWindow>(
  win: NativeWindow | undefined,
  name: Name,
  ...data: NoticeData<Name>
): void {
  if (win?.isClosed) {
    console.warn(`ignoring message ${name} sent to destroyed window`)
    return
  }
  const target = win ?? windows.getCurrent() ?? createWindow()
  target.send(name, ...data)
}

export const openTabInWindow = (url: string): void => sendIPCToWindow(undefined, 'addTab', { url })

export function onLastWindowClosed(listener: () => void): void {
  whenLastCloses = listener
}
