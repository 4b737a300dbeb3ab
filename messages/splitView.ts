import { fromWindow } from './define.ts'
import type { ViewBounds } from './tabs/pages.ts'

/** Two tabs by their ids, from left to right. */
export interface TabPair {
  a: string
  b: string
}

/** The selected tab's page is placed like any other; these are about the one beside it. */
export const splitViewMessages = {
  'split:set-pair': fromWindow<TabPair>(),
  'split:show': fromWindow<{ id: string; bounds: ViewBounds }>(),
  'split:hide': fromWindow(),
  'split:clear': fromWindow(),
}
