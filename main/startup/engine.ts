import { readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { originalOf } from '../../ext/history/steps.ts'
import { startPlatform } from '../../platform/index.ts'
import { alertWithoutWindow } from '../../platform/services/systemAlert.ts'
import { builtFile, userDataPath } from '../util/program.ts'
import { chooseFiles } from '../windows/chooseFiles.ts'
import { engine, reservedKeys } from './launchEngine.ts'
import { quit } from './quit.ts'

export const isVital = true

/** Builds on the engine that is starting. */
export function initialize(): void {
  startPlatform(engine, {
    userDataPath,
    appFolder: fileURLToPath(builtFile('app')),
    chooseFiles,
    originalOf,
    scriptFolder: fileURLToPath(builtFile('.')),
    contentScript: readFileSync(builtFile('content.js'), 'utf8'),
    pageWorldScript: readFileSync(builtFile('contentPageWorld.js'), 'utf8'),
    reservedKeys: reservedKeys(),
  })
  engine.on('lost', async reason => {
    console.error(reason)
    await alertWithoutWindow(reason)
    quit()
  })
}
