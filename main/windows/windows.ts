import type { ToWindow } from '../../messages/index.ts'
import { platform } from '../../platform/index.ts'
import type { NativeWindow } from '../../platform/windows/nativeWindow.ts'
import { userDataPath } from '../util/program.ts'
import { session } from './session.ts'
import { fitInto, readWindowBounds, writeWindowBounds } from './windowBounds.ts'
import { startRecordFor, tabStateRelay } from './windowStart.ts'

export interface WindowEntry {
  /** "1", "2", … in the order of creation; never given twice. */
  id: string
  win: NativeWindow
  state: {
    /** When the window last got the focus, in ms; absent until the first time. */
    lastFocused?: number
    isMinimized?: boolean
    /** The tab whose page the window shows. */
    selectedView?: string | null
  }
  /** From the moment it starts closing. */
  closed?: boolean
}

const FIRST_SIZE = { x: 0, y: 0, width: 1280, height: 800 }
const MINIMUM_SIZE = { width: process.platform === 'win32' ? 400 : 320, height: 350 }

const entries: WindowEntry[] = []
let lastId = 0
let whenLastCloses: () => void = () => {}
let showFirst: () => void
/** Settles when the program has a window that can show something. */
export const firstWindow = new Promise<void>(resolve => {
  showFirst = resolve
})

const open = () => entries.filter(entry => !entry.closed)

/** The open browser windows of this program. */
export const windows = {
  getAll: (): NativeWindow[] => open().map(entry => entry.win),

  /** The window used last comes first, one that never had the focus after all that had it. */
  byLastUse: (): NativeWindow[] =>
    open()
      .sort((a, b) => (b.state.lastFocused ?? 0) - (a.state.lastFocused ?? 0))
      .map(entry => entry.win),

  /** The window used last. */
  getCurrent: (): NativeWindow | undefined => windows.byLastUse()[0],

  entries: open,

  entryOf: (win: NativeWindow): WindowEntry | undefined => entries.find(entry => entry.win === win),

  getState(win: NativeWindow): WindowEntry['state'] {
    const entry = windows.entryOf(win)
    if (!entry) throw new Error('Not a browser window')
    return entry.state
  },
}

export interface CreateWindowOptions {
  /** The task that the window shows. */
  initialTask?: string
}

export function createWindow({ initialTask }: CreateWindowOptions = {}): NativeWindow {
  const saved = readWindowBounds(userDataPath)
  const id = String(++lastId)
  const win = platform.windows.create({
    bounds: saved ?? FIRST_SIZE,
    isMaximized: saved?.maximized ?? true,
    minimumSize: MINIMUM_SIZE,
    startRecord: () => startRecordFor(entry, { initialTask, isLaunch: id === '1' }),
  })
  const entry: WindowEntry = { id, win, state: {} }
  entries.push(entry)
  relayState(entry)
  keepOnScreen(win)
  win.once('loaded', showFirst)
  win.onClose(async () => {
    saveWindowBounds()
    await session.saveFrom(win)
    entry.closed = true
  })
  win.once('closed', () => {
    entry.closed = true
    entries.splice(entries.indexOf(entry), 1)
    tabStateRelay.windowClosed(id)
    if (entries.length === 0) whenLastCloses()
  })
  return win
}

/** The interface follows what happens to its native window. */
function relayState({ win, state }: WindowEntry): void {
  win.on('focus', () => {
    state.lastFocused = Date.now()
    if (!state.isMinimized) win.send('windowFocus')
    win.send('focus')
  })
  win.on('blur', () => win.send('blur'))
  win.on('state', (now, before) => {
    state.isMinimized = now === 'minimized'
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
    if (!isInside) win.setBounds(fitting).catch(() => {})
  })
}

export function saveWindowBounds(): void {
  const current = windows.getCurrent()
  if (!current) return
  const { x, y, width, height } = current.bounds
  writeWindowBounds(userDataPath, { x, y, width, height, maximized: current.state === 'maximized' })
}

/** Sends to a window, or without one to the current window, which is opened when there is none. */
export function sendIPCToWindow<Name extends keyof ToWindow>(
  win: NativeWindow | undefined,
  name: Name,
  ...data: undefined extends ToWindow[Name] ? [data?: ToWindow[Name]] : [data: ToWindow[Name]]
): void {
  if (win?.isClosed) {
    console.warn(`ignoring message ${name} sent to destroyed window`)
    return
  }
  const target = win ?? windows.getCurrent() ?? createWindow()
  target.send(name, ...data)
}

export function sendToAllWindows<Name extends keyof ToWindow>(
  name: Name,
  ...data: undefined extends ToWindow[Name] ? [data?: ToWindow[Name]] : [data: ToWindow[Name]]
): void {
  for (const win of windows.getAll()) win.send(name, ...data)
}

export const openTabInWindow = (url: string): void => sendIPCToWindow(undefined, 'addTab', { url })

export function onLastWindowClosed(listener: () => void): void {
  whenLastCloses = listener
}
