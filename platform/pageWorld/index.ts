import { tellStates } from './historyStates.ts'
import { hideMissingFeatures, hideWindowControls } from './missingFeatures.ts'
import { mendPermissions } from './permissions.ts'
import { imitatePointerLock } from './pointerLock.ts'
import { printWhenShown } from './printing.ts'
import { noticeTakenReloads } from './reloadKeys.ts'
import { askForKeysWhenShown } from './securityKeys.ts'

/**
 * Runs in every frame of every tab's page before the page's own scripts, in their world: the place for changing what
 * a page finds. The page can undo or imitate all of it, so nothing is enforced here. The program's script follows.
 */

hideMissingFeatures()
hideWindowControls()
mendPermissions()
imitatePointerLock()
printWhenShown()
askForKeysWhenShown()
tellStates()
noticeTakenReloads()
