import type { TabRecord } from '../../messages/tabState.ts'
import type { MenuItem } from '../elements/menu.ts'
import { sleepItems } from '../sleepingTabs/tabMenuItems.ts'
import { splitItems } from '../splitView/tabMenuItems.ts'
import { duplicateItems, pinItems, readerItems, reloadItems } from '../tabs/tabMenuItems.ts'

/** In the order of the menu. A feature adds its items here, from a `tabMenuItems.ts` in its own folder. */
export const tabMenuSections: ((tab: TabRecord) => MenuItem[])[][] = [
  [duplicateItems, readerItems, reloadItems],
  [pinItems, splitItems, sleepItems],
]
