import { browserUI } from '../tabs/browserUI.ts'
import { commandBus } from '../util/commandBus.ts'
import { settings } from '../util/settings/settings.ts'
import { webviews } from '../webviews/webviews.ts'
import { keybindings } from '../windows/keybindings.ts'
import { corvTools } from './consoleHandle.ts'
import { sendToClaude } from './sendToInbox.ts'
import type { SectionId } from './toolsPanel.ts'

const NAMED_SECTIONS: SectionId[] = ['screenshot', 'inbox', 'servers', 'qr']

const panel = async () => (await import('./toolsPanel.ts')).toolsPanel
const toggle = async (section?: SectionId) => (await panel()).toggle(section)
const takeScreenshot = async (mode?: unknown) =>
  (await import('./screenshotTool.ts')).screenshotTool.start(mode)

/** The ways to the Tools dialog and to the screenshot dialogs, which load when they are first wanted. */
export const tools = {
  initialize(): void {
    const button = document.getElementById('tools-button')!
    button.title = `Tools${keybindings.hint('openToolsPanel')}`
    button.addEventListener('click', () => toggle())
    keybindings.defineShortcut('openToolsPanel', () => toggle())
    keybindings.defineShortcut('takeScreenshot', () => takeScreenshot())
    keybindings.defineInDialog('openToolsPanel', '#tools-panel', () => toggle())
    keybindings.defineInDialog('takeScreenshot', '#tools-panel', () => takeScreenshot())
    commandBus.handle('tools-panel', ({ section }) => toggle(NAMED_SECTIONS.find(name => name === section)))
    commandBus.handle('inbox', () => toggle('inbox'))
    commandBus.handle('dev-servers', () => toggle('servers'))
    commandBus.handle('qr-share', () => toggle('qr'))
    commandBus.handle('send-page-to-claude', ({ kind }) =>
      sendToClaude(kind === 'url-console' ? kind : 'page'),
    )
    commandBus.handle('screenshot', ({ mode }) => takeScreenshot(mode))
    Object.assign(corvTools, { webviews, settings, browserUI })
  },
}
