import { commandBus } from '../util/commandBus.ts'
import { webviews } from '../webviews/webviews.ts'

const open = async () => (await import('./screen.ts')).open()

/** The screen on which people set up the bot that answers their customers. */
export const pageBotSettings = {
  initialize(): void {
    commandBus.handle('showPageBot', open)
    webviews.bindIPC('showPageBotSettings', () => void open())
  },
}
