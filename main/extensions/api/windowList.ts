import type { NativeWindow } from '../../../platform/windows/nativeWindow.ts'
import { settings } from '../../settings/settings.ts'
import { windows } from '../../windows/windows.ts'
import { emitAll } from './events.ts'

const WINDOW_ID_CURRENT = -2

const tracked = new WeakSet<NativeWindow>()

/** Without an id it is the caller's own. */
export const windowNamed = (id: unknown, own: NativeWindow | undefined): NativeWindow | undefined =>
  id == null || id === WINDOW_ID_CURRENT ? own : windows.getAll().find(win => win.id === Number(id))

export function windowInfo(win: NativeWindow, focused = win.isFocused) {
  const { x: left, y: top, width, height } = win.bounds
  const alwaysOnTop = settings.get('windowAlwaysOnTop') === true
  return {
    id: win.id,
    focused,
    top,
    left,
    width,
    height,
    incognito: false,
    type: 'normal',
    state: win.state,
    alwaysOnTop,
  }
}

export function trackWindow(win: NativeWindow): void {
  if (tracked.has(win)) return
  tracked.add(win)
  let bounds = JSON.stringify(win.bounds)
  win.on('focus', () => emitAll('windows.onFocusChanged', win.id))
  win.on('resize', () => {
    if (bounds !== JSON.stringify(win.bounds)) emitAll('windows.onBoundsChanged', windowInfo(win, false))
    bounds = JSON.stringify(win.bounds)
  })
  win.once('closed', () => emitAll('windows.onRemoved', win.id))
}
