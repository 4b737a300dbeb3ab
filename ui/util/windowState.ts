import { ipc, startRecord } from './ipc.ts'

export const { platform: platformType } = startRecord

const listeners = new Set<() => void>()
let isMaximized = startRecord.isMaximized === true
let isFullScreen = false

function follow(state: { isMaximized?: boolean; isFullScreen?: boolean }): () => void {
  return () => {
    isMaximized = state.isMaximized ?? isMaximized
    isFullScreen = state.isFullScreen ?? isFullScreen
    for (const listener of listeners) listener()
  }
}

ipc.on('maximize', follow({ isMaximized: true }))
ipc.on('unmaximize', follow({ isMaximized: false }))
ipc.on('enter-full-screen', follow({ isFullScreen: true }))
ipc.on('leave-full-screen', follow({ isFullScreen: false }))

/** What the native window is like, as the main process tells it. */
export const windowState = {
  get isMaximized(): boolean {
    return isMaximized
  },
  get isFullScreen(): boolean {
    return isFullScreen
  },
  onChange(listener: () => void): void {
    listeners.add(listener)
  },
}

/** Keeps the classes of the body that styles and modules read: the system, touch, and the state of the window. */
export function markBody(): void {
  const { classList } = document.body
  classList.add(platformType, 'focused')
  classList.toggle('touch', navigator.maxTouchPoints > 0)
  const markState = () => {
    classList.toggle('fullscreen', isFullScreen)
    classList.toggle('maximized', isMaximized)
  }
  markState()
  windowState.onChange(markState)
  ipc.on('focus', () => classList.add('focused'))
  ipc.on('blur', () => classList.remove('focused'))
}
