import { ownedKeys } from '../../ext/keyMap/combination.ts'
import { fixedKeyMap, userKeyMap } from '../../ext/keyMap/keyMap.ts'
import { platform } from '../../platform/index.ts'
import { settings } from '../settings/settings.ts'

/** Tells the pages which key presses are the browser's. */
export function initialize(): void {
  settings.listen('keyMap', overrides => {
    const combinations = [fixedKeyMap, userKeyMap(overrides)].flatMap(keyMap => Object.values(keyMap).flat())
    platform.pages.setBoundKeys(ownedKeys(combinations, process.platform === 'darwin'))
  })
}
