import { ipc } from '../util/ipc.ts'
import { platformType, windowState } from './windowState.ts'

const button = (id: string) => document.getElementById(id) as HTMLButtonElement

const minimize = () => ipc.send('minimize')
const close = () => ipc.send('close')
const restore = () => (windowState.isFullScreen ? ipc.send('setFullScreen', false) : ipc.send('unmaximize'))

function onWindows(): void {
  button('caption-minimise').addEventListener('click', minimize)
  button('caption-maximize').addEventListener('click', () => ipc.send('maximize'))
  button('caption-restore').addEventListener('click', restore)
  button('caption-close').addEventListener('click', close)
}

const fillsScreen = () => windowState.isMaximized || windowState.isFullScreen

function showRestore(): void {
  const hasRestore = fillsScreen()
  button('caption-maximize').hidden = hasRestore
  button('caption-restore').hidden = !hasRestore
}

function onLinux(): void {
  button('minimize-button').addEventListener('click', minimize)
  button('maximize-button').addEventListener('click', () =>
    fillsScreen() ? restore() : ipc.send('maximize'),
  )
  button('close-button').addEventListener('click', close)
}

/** Lets the buttons work that stand in the page of a window without a system frame. */
export function connectWindowButtons(): void {
  if (platformType === 'windows') onWindows()
  if (platformType === 'linux') onLinux()
  windowState.onChange(showRestore)
  showRestore()
}
