import { tasks } from '../tabState/tabState.ts'
import { commandBus } from '../util/commandBus.ts'
import { swallow } from '../util/debug.ts'
import { ipc } from '../util/ipc.ts'
import { webviews } from '../webviews/webviews.ts'
import { keybindings } from '../windows/keybindings.ts'

let preview: typeof import('./responsive.ts').responsive | undefined

const dock = async () => (await import('./devPanel.ts')).devPanel

async function responsive() {
  preview ??= (await import('./responsive.ts')).responsive
  return preview
}

/** Another window may have started a preview of the tab. */
async function adopt(): Promise<void> {
  const tabId = webviews.selectedId
  const viewport = tabId && (await ipc.invoke('devtools:viewport-of', { tabId }))
  if (viewport) (await responsive()).adopt(tabId, viewport)
}

/** The ways to the Developer dock and to the responsive preview, which load when they are first wanted. */
export const devtools = {
  initialize(): void {
    keybindings.defineShortcut('toggleDevPanel', async () => (await dock()).toggle())
    keybindings.defineShortcut('toggleResponsive', async () => (await responsive()).toggle())
    commandBus.handle('dev-panel', async ({ tab }) => (await dock()).toggle(tab))
    commandBus.handle('dev-audit', async () => (await dock()).audit())
    commandBus.handle('responsive', async ({ preset }) => {
      // At once: split view is about to take the page area.
      if (preset === 'off') preview?.endAll()
      else (await responsive()).toggle(preset)
    })
    ipc.handle('devtools:viewport-request', async request => (await responsive()).answer(request))
    tasks.on('tab-selected', () => setTimeout(() => adopt().catch(swallow)))
  },
}
