import { readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { platform, startPlatform } from '../../platform/index.ts'
import { reservedKeys } from '../commands/keysInPages.ts'
import { settings } from '../settings/settings.ts'
import { chosenUserAgent } from '../settings/userAgent.ts'
import { args, builtFile, corvProfile, language, userDataPath } from '../util/program.ts'
import { showOpenDialog } from '../windows/dialogs.ts'
import { debuggingPort } from './environment.ts'
import { quit } from './quit.ts'

export const isVital = true

/** The engine's own DevTools port in this run, if it has one. */
export let rawPort: number | undefined

/** Starts Chromium with what it can only be told at its start. */
export async function initialize(): Promise<void> {
  rawPort = debuggingPort({
    environment: process.env.CORVELLA_PLAYWRIGHT_PORT,
    setting: settings.get('playwrightPort'),
    isDefaultProfile: corvProfile.isDefault,
    args,
  })
  await startPlatform({
    userDataPath,
    userAgent: chosenUserAgent(settings),
    appFolder: fileURLToPath(builtFile('app')),
    chooseFiles: (parent, wanted) => showOpenDialog({ ...wanted, parent }),
    scriptFolder: fileURLToPath(builtFile('.')),
    contentScript: readFileSync(builtFile('content.js'), 'utf8'),
    pageWorldScript: readFileSync(builtFile('contentPageWorld.js'), 'utf8'),
    reservedKeys: reservedKeys(),
    language,
    autoplay: Boolean(settings.get('enableAutoplay')),
    hasTitleBar: settings.get('useSeparateTitlebar') === true,
    debuggingPort: rawPort,
  })
  platform.engine.on('lost', reason => {
    console.error(reason)
    quit()
  })
}
