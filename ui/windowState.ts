import { ipc, startRecord } from './util/ipc.ts'

export const { platform: platformType } = startRecord
/** This window's number among the open ones, as a text. */
export const windowId = startRecord.args['window-id'] ?? ''

/** Keeps the classes of the body that styles and modules read: the system, touch, and the state of the window. */
export function markBody(): void {
  const { classList } = document.body
  classList.add(platformType, 'focused')
  classList.toggle('touch', navigator.maxTouchPoints > 0)
  ipc.on('enter-full-screen', () => classList.add('fullscreen'))
  ipc.on('leave-full-screen', () => classList.remove('fullscreen'))
  ipc.on('maximize', () => classList.add('maximized'))
  ipc.on('unmaximize', () => classList.remove('maximized'))
  ipc.on('focus', () => classList.add('focused'))
  ipc.on('blur', () => classList.remove('focused'))
}
