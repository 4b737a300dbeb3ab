import { bindStrings } from '../localization/bind.ts'
import { setLanguage } from '../localization/index.ts'
import { dialogs } from './dialogs.ts'
import { guardDragClicks } from './dragClickGuard.ts'
import { startRecord } from './util/ipc.ts'
import { theme } from './util/theme.ts'
import { windowControls } from './windowControls.ts'
import { markBody } from './windowState.ts'

interface WindowModule {
  initialize(): void
}

/** Every module of the window in the order of its start. A feature adds its own at its place. */
const modules: [name: string, module: WindowModule][] = [
  ['windowControls', windowControls],
  ['dialogs', dialogs],
  ['theme', theme],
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
