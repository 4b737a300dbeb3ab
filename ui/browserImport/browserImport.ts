import { commandBus } from '../util/commandBus.ts'
import { webviews } from '../webviews/webviews.ts'
import type { OpenOptions } from './importDialog.ts'

const open = async (options?: OpenOptions) => (await import('./importDialog.ts')).openImportDialog(options)

/** The dialog in which people move in from another browser. */
export const browserImport = {
  initialize(): void {
    commandBus.handle('browser-import', open)
    webviews.bindIPC('showBrowserImport', () => void open())
  },
}
