import { bindStrings } from '../localization/bind.ts'
import { setLanguage } from '../localization/index.ts'
import { browserUI } from './browserUI.ts'
import { dialogs } from './dialogs.ts'
import { guardDragClicks } from './dragClickGuard.ts'
import { menuRenderer } from './menuRenderer.ts'
import { addTabButton } from './navbar/addTabButton.ts'
import { httpsFallback } from './navbar/httpsFallback.ts'
import { menuButton } from './navbar/menuButton.ts'
import { navigationButtons } from './navbar/navigationButtons.ts'
import { omnibox } from './navbar/omnibox.ts'
import { shortcutTiles } from './navbar/shortcutTiles.ts'
import { tabActivity } from './navbar/tabActivity.ts'
import { tabAudio } from './navbar/tabAudio.ts'
import { tabBar } from './navbar/tabBar.ts'
import { tabColor } from './navbar/tabColor.ts'
import { tabDropTarget } from './navbar/tabDropTarget.ts'
import { tabEditor } from './navbar/tabEditor.ts'
import { neighbours } from './neighbours.ts'
import { newTabPage } from './newTabPage.ts'
import { pageUpdates } from './pageUpdates.ts'
import { sessionRestore } from './sessionRestore.ts'
import { tabState } from './tabState/tabState.ts'
import { windowSync } from './tabState/windowSync.ts'
import { startRecord } from './util/ipc.ts'
import { theme } from './util/theme.ts'
import { windowControls } from './windowControls.ts'
import { markBody, windowId } from './windowState.ts'

interface WindowModule {
  initialize(): void
}

const otherWindowsChanges = {
  switchToTask: browserUI.switchToTask,
  addTask: browserUI.addTask,
  showTaskOverlay: () => neighbours.taskOverlay?.show(),
}

/** Every module of the window in the order of its start. A feature adds its own at its place. */
const modules: [name: string, module: WindowModule][] = [
  ['tabState', { initialize: () => tabState.initialize(windowId) }],
  ['browserUI', browserUI],
  ['pageUpdates', pageUpdates],
  ['tabBar', tabBar],
  ['tabDropTarget', tabDropTarget],
  ['tabAudio', tabAudio],
  ['tabEditor', tabEditor],
  ['windowSync', { initialize: () => windowSync.initialize(otherWindowsChanges) }],
  ['windowControls', windowControls],
  ['menuButton', menuButton],
  ['addTabButton', addTabButton],
  ['tabActivity', tabActivity],
  ['tabColor', tabColor],
  ['navigationButtons', navigationButtons],
  ['dialogs', dialogs],
  ['menuRenderer', menuRenderer],
  ['theme', theme],
  ['sessionRestore', sessionRestore],
  ['newTabPage', newTabPage],
  ['omnibox', omnibox],
  ['httpsFallback', httpsFallback],
  ['shortcutTiles', shortcutTiles],
]

/** One module that fails must not take the others with it. */
function initialize([name, module]: [string, WindowModule]): void {
  try {
    module.initialize()
  } catch (error) {
    console.error(`${name} did not start:`, error)
  }
}

setLanguage(startRecord.language)
bindStrings(document)
markBody()
addEventListener('load', guardDragClicks)
modules.forEach(initialize)
sessionRestore.restore().catch(error => console.error('The tabs could not be restored:', error))
