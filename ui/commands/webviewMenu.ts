import type { ContextMenuFacts } from '../../messages/tabs/pageEvents.ts'
import { openMenu } from '../elements/menu.ts'
import { tabs } from '../tabState/tabState.ts'
import { tabRecord, webviews } from '../webviews/webviews.ts'
import { pageMenuSections } from './pageMenuSections.ts'

let clicks = 0

/** The menu of a page, for what was right-clicked in it. */
export const webviewMenu = {
  async showMenu(tabId: string, facts: ContextMenuFacts): Promise<void> {
    const tab = tabRecord(tabId)
    if (!tab) return
    const click = ++clicks
    webviews.call(tabId, 'setMenuOpen', true)
    try {
      const [zoomFactor, ...sections] = await Promise.all([
        webviews.callAsync(tabId, 'zoomFactor'),
        ...pageMenuSections.map(section => section({ ...facts, tab })),
      ])
      // Some take their time, such as the words for a misspelt one.
      if (click !== clicks || tabId !== tabs.getSelected()) return
      const { x, y } = webviews.getViewBounds()
      const at = { x: x + facts.x * zoomFactor, y: y + facts.y * zoomFactor }
      await openMenu(sections, at)
    } finally {
      webviews.call(tabId, 'setMenuOpen', false)
    }
  },

  initialize(): void {
    webviews.bindEvent('context-menu', (tabId, facts) => {
      webviewMenu.showMenu(tabId, facts).catch(error => console.error(error))
    })
    webviews.bindEvent('before-input-event', (_, { type, key }) => {
      // A menu that is still on its way has no keyboard yet.
      if (type === 'keyDown' && key === 'Escape') clicks++
    })
  },
}
