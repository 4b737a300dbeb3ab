import { commandBus } from '../util/commandBus.ts'
import { webviews } from '../webviews/webviews.ts'

const open = async () => (await import('./wizard.ts')).open()

/** The dialog that leads from no Claude Code at all to one that can use this browser. */
export const ccSetup = {
  initialize(): void {
    commandBus.handle('claude-code-setup', open)
    webviews.bindIPC('showClaudeCodeSetup', () => void open())
  },
}
