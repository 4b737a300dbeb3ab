import { closeDialog } from '../elements/dialog.ts'
import { showMessageBox } from '../elements/messageBox.ts'
import { showPrompt } from '../elements/prompt.ts'
import { ipc } from '../util/ipc.ts'
import { webviews } from '../webviews/webviews.ts'
import { closingQuestions } from './closingQuestions.ts'

/** The main process has no face of its own: it asks through the window. */
export const dialogs = {
  initialize(): void {
    ipc.handle('showPrompt', showPrompt)
    ipc.handle('showMessageBox', options =>
      options.isOfKey ? closingQuestions.ask(options) : showMessageBox(options),
    )
    let fileChooser: Promise<typeof import('../elements/fileChooser/fileChooser.ts')> | undefined
    ipc.handle('showFileChooser', async request => {
      fileChooser ??= import('../elements/fileChooser/fileChooser.ts')
      return (await fileChooser).showFileChooser(request)
    })
    ipc.on('endDialog', async id => {
      // It may still be on its way.
      await fileChooser
      closeDialog(id)
      webviews.focusUnlessTaken()
    })
  },
}
