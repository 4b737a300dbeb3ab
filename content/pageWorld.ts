import { removeStoreApi } from './extensions/storeApi.ts'
import { replaceClose } from './siteUnbreak/closeTab.ts'
import { applySiteFixes } from './siteUnbreak/siteFixes.ts'

/**
 * Runs in every frame of every tab's page before the page's own scripts, in their world: the place for changing what
 * a page finds. There is no `corvellaPage` here, and the page can undo or imitate all of it.
 */

removeStoreApi()
replaceClose()
applySiteFixes(location.hostname)
