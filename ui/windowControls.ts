import { ipc } from './util/ipc.ts'
import { settings } from './util/settings/settings.ts'
import { platformType } from './windowState.ts'

let isMaximized = false
let isFullScreen = false

const button = (id: string) => document.getElementById(id) as HTMLButtonElement

const minimize = () => ipc.send('minimize')
const close = () => ipc.send('close')
const restore = () => (isFullScreen ? ipc.send('setFullScreen', false) : ipc.send('unmaximize'))

function onWindows(): void {
  button('caption-minimise').addEventListener('click', minimize)
  button('caption-maximize').addEventListener('click', () => ipc.send('maximize'))
  button('caption-restore').addEventListener('click', restore)
  button('caption-close').addEventListener('click', close)
}

function showRestore(): void {
  const hasRestore = isMaximized || isFullScreen
  button('caption-maximize').hidden = hasRestore
  button('caption-restore').hidden = !hasRestore
}

function onLinux(): void {
  button('minimize-button').addEventListener('click', minimize)
  button('maximize-button').addEventListener('click', () =>
    isMaximized || isFullScreen ? restore() : ipc.send('maximize'),
  )
  button('close-button').addEventListener('click', close)
}

/** The window's own buttons, where the system draws no frame. */
export const windowControls = {
  initialize(): void {
    document.body.classList.toggle('separate-titlebar', settings.get('useSeparateTitlebar') === true)
    if (platformType === 'windows') onWindows()
    if (platformType === 'linux') onLinux()

    const follow = (
      message: 'maximize' | 'unmaximize' | 'enter-full-screen' | 'leave-full-screen',
      set: () => void,
    ) =>
      ipc.on(message, () => {
        set()
        showRestore()
      })
    follow('maximize', () => {
      isMaximized = true
    })
    follow('unmaximize', () => {
      isMaximized = false
    })
    follow('enter-full-screen', () => {
      isFullScreen = true
    })
    follow('leave-full-screen', () => {
      isFullScreen = false
    })
    showRestore()
  },
}
