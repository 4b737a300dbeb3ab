import { arch, release, type } from 'node:os'
import { ownedKeys } from '../../ext/keyMap/combination.ts'
import { fixedKeyMap, userKeyMap } from '../../ext/keyMap/keyMap.ts'
import type { AboutVersions } from '../../messages/about.ts'
import { platform } from '../../platform/index.ts'
import { DevTools } from '../../platform/pages/devTools.ts'
import { handle } from '../../platform/router.ts'
import type { NativeWindow } from '../../platform/windows/nativeWindow.ts'
import { settings } from '../settings/settings.ts'
import { quit } from '../startup/quit.ts'
import { destroyAllViews, getView } from '../tabs/viewManager.ts'
import { appVersion, isDebuggingEnabled, isDevelopmentMode } from '../util/program.ts'
import { showSaveDialog } from '../windows/dialogs.ts'
import { focusMode } from '../windows/focusMode.ts'
import { createWindow, onLastWindowClosed, windows } from '../windows/windows.ts'

const PAGE_FILES = [{ name: 'Web page', extensions: ['html'] }]

const windowTools = new WeakMap<NativeWindow, DevTools>()

const versions = (): AboutVersions => ({
  app: appVersion,
  chrome: platform.engine.product.replace(/^\w+\//, ''),
  node: process.versions.node,
  v8: process.versions.v8,
  os: `${type()} ${release()} (${arch()})`,
})

async function savePage(tabId: string, title: string, parent: NativeWindow): Promise<boolean> {
  const page = getView(tabId)
  if (!page) throw new Error('The tab has no page')
  const defaultPath = title.replace(/[\\/]/g, '_')
  const path = await showSaveDialog({ parent, defaultPath, filters: PAGE_FILES })
  if (path === undefined) return false
  await page.savePage(path)
  return true
}

/** Starts the interface anew, from its files as they are now. */
async function reloadBrowser(): Promise<void> {
  destroyAllViews()
  onLastWindowClosed(() => {})
  await Promise.all(windows.getAll().map(window => window.close()))
  createWindow()
  onLastWindowClosed(quit)
}

function inspectBrowser(window: NativeWindow): Promise<void> {
  const tools = windowTools.get(window) ?? new DevTools(platform.engine, window)
  windowTools.set(window, tools)
  return tools.toggle()
}

/** Does what the menus of the windows can't do by themselves. */
export function handleMenuMessages(): void {
  handle('toggleFocusMode', focusMode.toggle)
  handle('getVersions', versions)
  handle('savePage', ({ tabId, title }, window) => savePage(tabId, title, window))
  if (!isDevelopmentMode && !isDebuggingEnabled) return
  handle('reloadBrowser', reloadBrowser)
  handle('inspectBrowser', (_, window) => inspectBrowser(window))
}

/** Tells the pages which key presses are the browser's. */
export function bindKeysInPages(): void {
  settings.listen('keyMap', overrides => {
    const combinations = [fixedKeyMap, userKeyMap(overrides)].flatMap(keyMap => Object.values(keyMap).flat())
    platform.pages.setBoundKeys(ownedKeys(combinations, process.platform === 'darwin'))
  })
}
