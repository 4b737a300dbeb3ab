import { showMessageBox } from '../elements/messageBox.ts'
import { showPrompt } from '../elements/prompt.ts'
import { ipc } from '../util/ipc.ts'

/** The main process has no face of its own: it asks through the window. */
export const dialogs = {
  initialize(): void {
    ipc.handle('showPrompt', showPrompt)
    ipc.on('endPrompt', id =>
      document.querySelector<HTMLDialogElement>(`dialog[data-prompt-id="${id}"]`)?.close(),
    )
    ipc.handle('showMessageBox', showMessageBox)
    ipc.handle('showFileChooser', async request => {
      const { showFileChooser } = await import('../elements/fileChooser/fileChooser.ts')
      return showFileChooser(request)
    })
    ipc.on('endFileChooser', async session => {
      const { endFileChooser } = await import('../elements/fileChooser/fileChooser.ts')
      endFileChooser(session)
    })
  },
}
