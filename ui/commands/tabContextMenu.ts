import { openMenu } from '../elements/menu.ts'
import { tabs } from '../tabState/tabState.ts'
import { tabMenuSections } from './tabMenuSections.ts'

/** The menu of a tab in the strip. */
export const tabContextMenu = {
  show(tabId: string): void {
    const tab = tabs.get(tabId)
    if (!tab) return
    openMenu(tabMenuSections.map(section => section.flatMap(items => items(tab))))
  },

  initialize(): void {
    document.getElementById('tabs-inner')?.addEventListener('contextmenu', event => {
      const tab = (event.target as Element).closest<HTMLElement>('.tab-item')
      if (!tab) return
      event.preventDefault()
      event.stopPropagation()
      tabContextMenu.show(tab.dataset.tab ?? '')
    })
  },
}
