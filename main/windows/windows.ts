import type { NoticeData, ToWindow } from '../../messages/index.ts'
import type { NativeWindow } from '../../platform/windows/nativeWindow.ts'
import { userDataPath } from '../util/program.ts'
import { writeWindowBounds } from './windowBounds.ts'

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
    /** The selected tab, also while an overlay hides its page. */
    selectedTab?: string
    /** What the user is typing in the address bar. */
    typedText?: string
  }
  /** From the moment it starts closing. */
  closed?: boolean
}

const entries: WindowEntry[] = []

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

  add(entry: WindowEntry): void {
    entries.push(entry)
  },

  /** Gives how many windows are left, those that are still closing included. */
  remove(entry: WindowEntry): number {
    entries.splice(entries.indexOf(entry), 1)
    return entries.length
  },

  /** Those that are still closing included. */
  count: (): number => entries.length,

  entryOf: (win: NativeWindow): WindowEntry | undefined => entries.find(entry => entry.win === win),

  getState(win: NativeWindow): WindowEntry['state'] {
    const entry = windows.entryOf(win)
    if (!entry) throw new Error('Not a browser window')
    return entry.state
  },
}

export function saveWindowBounds(): void {
  const current = windows.getCurrent()
  if (!current) return
  const { x, y, width, height } = current.normalBounds
  writeWindowBounds(userDataPath, { x, y, width, height, maximized: current.state === 'maximized' })
}

export function sendToAllWindows<Name extends keyof ToWindow>(name: Name, ...data: NoticeData<Name>): void {
  for (const win of windows.getAll()) win.send(name, ...data)
}
