import { keyOf, ownedKeys } from '../../ext/keyMap/combination.ts'
import { fixedKeyMap, OPENS_FIELD, userKeyMap, yieldsToPage } from '../../ext/keyMap/keyMap.ts'
import { platform } from '../../platform/index.ts'
import { settings } from '../settings/settings.ts'

const isMac = process.platform === 'darwin'

/** Tells the pages which key presses are the browser's. */
export function initialize(): void {
  settings.listen('keyMap', overrides => {
    const keys = Object.entries({ ...userKeyMap(overrides), ...fixedKeyMap }).flatMap(([action, bound]) => {
      const combinations = [bound].flat()
      const yields = yieldsToPage(action)
      const own = yields ? combinations.map(each => keyOf(each, isMac)) : ownedKeys(combinations, isMac)
      return own.map(key => ({
        ...key,
        ...(yields && { yields }),
        ...(OPENS_FIELD.has(action) && { opensField: true }),
      }))
    })
    platform.pages.setBoundKeys(keys)
  })
}
