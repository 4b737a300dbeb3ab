import { swallow } from '../../platform/debug.ts'
import { platform } from '../../platform/index.ts'
import { handle } from '../../platform/router.ts'
import type { NativeWindow } from '../../platform/windows/nativeWindow.ts'
import { createWindow } from './createWindow.ts'
import { createPrompt } from './dialogs.ts'
import { fileChooser } from './fileChooser.ts'
import { mayCloseWindow } from './unsavedWork.ts'

const maximizedBefore = new WeakSet<NativeWindow>()

/** The window that each has asked for last. */
const openedBy = new WeakMap<NativeWindow, NativeWindow>()

/** A window leaves full screen the way it came. */
function setFullScreen(isOn: boolean, window: NativeWindow): Promise<void> {
  if (!isOn) return window.setState(maximizedBefore.delete(window) ? 'maximized' : 'normal')
  if (window.state === 'maximized') maximizedBefore.add(window)
  else maximizedBefore.delete(window)
  return window.setState('fullscreen')
}

/** What a window asks for itself: its native state, dialogs, and other windows. */
export function initialize(): void {
  handle('minimize', (_, window) => window.setState('minimized'))
  handle('maximize', (_, window) => window.setState('maximized'))
  handle('unmaximize', (_, window) => window.setState('normal'))
  handle('setFullScreen', setFullScreen)
  platform.windows.askBeforeClosing(mayCloseWindow)
  handle('close', (_, window) => {
    window.closeForUser()
  })
  handle('set-window-title', (title, window) => window.setTitle(title))
  handle('newWindow', ({ initialTask }, window) => {
    const next = createWindow({ initialTask, waitsForKeyboard: !initialTask })
    openedBy.set(window, next)
    next.on('closed', () => openedBy.get(window) === next && window.send('nextWindowClosed'))
  })
  handle('typeInNewWindow', (typed, window) => openedBy.get(window)?.send('typedAhead', typed))
  handle('pressInNewWindow', (pressed, window) => openedBy.get(window)?.send('pressedAhead', pressed))
  handle('prompt', (options, parent) => createPrompt({ ...options, parent }))
  handle('swallowed', swallow)
  handle('listFolder', fileChooser.listFolder)
  handle('findPath', fileChooser.findPath)
  handle('createFolder', fileChooser.createFolder)
}
