import { fileURLToPath } from 'node:url'
import { isOwned, keyOf } from '../../ext/keyMap/combination.ts'
import { OPENS_FIELD, reservedCombinations, userKeyMap } from '../../ext/keyMap/keyMap.ts'
import { swallow } from '../../platform/debug.ts'
import { Engine } from '../../platform/engine/engine.ts'
import type { BoundKey } from '../../platform/inPage/wire.ts'
import { bindReservedKeys } from '../../platform/reservedKeys.ts'
import { settings } from '../settings/settings.ts'
import { chosenUserAgent } from '../settings/userAgent.ts'
import { args, builtFile, corvProfile, language, userDataPath } from '../util/program.ts'
import { debuggingPort } from './environment.ts'

/** The engine's own DevTools port in this run, if it has one. */
export let rawPort: number | undefined

export let engine: Engine
/** Settles when Chromium runs, and fails when it can't. */
export let engineStart: Promise<void>

/** The presses that no page gets. The engine takes them only at its start, as a window does the key map. */
export function reservedKeys(): BoundKey[] {
  const keyMap = userKeyMap(settings.get('keyMap'))
  const opening = Object.entries(keyMap).flatMap(([action, keys]) => (OPENS_FIELD.has(action) ? keys : []))
  return reservedCombinations(keyMap)
    .filter(isOwned)
    .map(each => ({ ...keyOf(each, process.platform === 'darwin'), opensField: opening.includes(each) }))
}

/** Starts Chromium with what it can only be told at its start. */
export function launchEngine(): void {
  rawPort = debuggingPort({
    environment: process.env.CORVELLA_PLAYWRIGHT_PORT,
    setting: settings.get('playwrightPort'),
    isDefaultProfile: corvProfile.isDefault,
    args,
  })
  engine = new Engine({
    userDataPath,
    userAgent: chosenUserAgent(settings),
    appFolder: fileURLToPath(builtFile('app')),
    language,
    autoplay: Boolean(settings.get('enableAutoplay')),
    hasTitleBar: settings.get('useSeparateTitlebar') === true,
    debuggingPort: rawPort,
    prepare: folder => bindReservedKeys(folder, reservedKeys()),
  })
  engineStart = engine.start()
  // The start learns of a failure as soon as it waits for this.
  engineStart.catch(swallow)
}
