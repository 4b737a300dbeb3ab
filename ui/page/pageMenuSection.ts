import type { TabRecord } from '../../messages/tabState.ts'
import type { ContextMenuFacts } from '../../messages/tabs/pageEvents.ts'
import type { MenuItem } from '../elements/menu.ts'

/** A right-click in a page. */
export interface PageClick extends ContextMenuFacts {
  tab: TabRecord
}

/** What a feature offers for a click; without items the section is left out. The menu waits for it. */
export type PageMenuSection = (click: PageClick) => MenuItem[] | Promise<MenuItem[]>
