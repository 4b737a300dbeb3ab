import { arch, release, type } from 'node:os'
import { type AboutVersions, VERSIONS } from '../../messages/about.ts'
import { platform } from '../../platform/index.ts'
import { DevTools } from '../../platform/pages/devTools.ts'
import { handle } from '../../platform/router.ts'
import type { NativeWindow } from '../../platform/windows/nativeWindow.ts'
import { afterLastWindow, quit } from '../startup/quit.ts'
import { destroyAllViews, getView } from '../tabs/viewManager.ts'
import { appVersion, isDebuggingEnabled, isDevelopmentMode } from '../util/program.ts'
import { createWindow, onLastWindowClosed } from '../windows/createWindow.ts'
import { showSaveDialog } from '../windows/dialogs.ts'
import { mayQuit } from '../windows/unsavedWork.ts'
import { windows } from '../windows/windows.ts'

const PAGE_FILES = [{ name: 'Web page', extensions: ['html'] }]

const windowTools = new WeakMap<NativeWindow, DevTools>()

const versions = (): AboutVersions => ({
  app: appVersion,
  chrome: platform.engine.product.replace(/^\w+\//, ''),
  node: process.versions.node,
  v8: process.versions.v8,
  os: `${type()} ${release()} (${arch()})`,
})

/** Makes of a title what the engine makes of the names of downloads. */
function fileNameOf(title: string): string {
  const name = title.replace(/^[.\s]+/, '').replace(/^~|["*/:<>?\\|\p{Cc}\p{Cf}]/gu, '_') || 'page'
  return /\.html$/i.test(name) ? name : `${name}.html`
}

async function savePage(tabId: string, title: string, parent: NativeWindow): Promise<boolean> {
  const page = getView(tabId)
  if (!page) throw new Error('The tab has no page')
  const path = await showSaveDialog({ parent, defaultPath: fileNameOf(title), filters: PAGE_FILES })
  if (path === undefined) return false
  await page.savePage(path)
  return true
}

/** Starts the interface anew, from its files as they are now. */
async function reloadBrowser(): Promise<void> {
  destroyAllViews()
  onLastWindowClosed(() => {})
  await Promise.all(windows.getAll().map(window => window.close()))
  createWindow({ isReload: true })
  onLastWindowClosed(afterLastWindow)
}

function inspectBrowser(window: NativeWindow): Promise<void> {
  const tools = windowTools.get(window) ?? new DevTools(platform.engine, window)
  windowTools.set(window, tools)
  return tools.toggle()
}

/** Does what the menus of the windows can't do by themselves. */
export function initialize(): void {
  handle('quit', async () => {
    if (await mayQuit()) quit()
  })
  platform.internalPages.provide(VERSIONS, () => ({
    action: 'answer',
    status: 200,
    headers: { 'Content-Type': 'application/json' },
    body: Buffer.from(JSON.stringify(versions())),
  }))
  handle('savePage', ({ tabId, title }, window) => savePage(tabId, title, window))
  if (!isDevelopmentMode && !isDebuggingEnabled) return
  handle('reloadBrowser', reloadBrowser)
  handle('inspectBrowser', (_, window) => inspectBrowser(window))
}
