import type { ContextMenuFacts } from '../../messages/tabs/pageEvents.ts'
import { openMenu } from '../elements/menu.ts'
import { tabs } from '../tabState/tabState.ts'
import { swallow } from '../util/debug.ts'
import { tabRecord, webviews } from '../webviews/webviews.ts'
import { pageMenuSections } from './pageMenuSections.ts'

let clicks = 0

/** The menu of a page, for what was right-clicked in it. */
export const webviewMenu = {
  async showMenu(tabId: string, facts: ContextMenuFacts, place: { x: number; y: number }): Promise<void> {
    const tab = tabRecord(tabId)
    if (!tab) return
    const click = ++clicks
    const mayOpen = webviews.callAsync(tabId, 'setMenuOpen', true).catch(swallow)
    try {
      const sections = await Promise.all(pageMenuSections.map(section => section({ ...facts, tab })))
      await mayOpen
      // Some take their time, such as the words for a misspelt one.
      if (click !== clicks || tabId !== tabs.getSelected()) return
      await openMenu(sections, place)
    } finally {
      webviews.call(tabId, 'setMenuOpen', false)
    }
  },

  initialize(): void {
    webviews.bindEvent('context-menu', (tabId, ...menu) => {
      webviewMenu.showMenu(tabId, ...menu).catch(error => console.error(error))
    })
    webviews.bindEvent('before-input-event', (_, { type, key }) => {
      // A menu that is still on its way has no keyboard yet.
      if (type === 'keyDown' && key === 'Escape') clicks++
    })
  },
}
