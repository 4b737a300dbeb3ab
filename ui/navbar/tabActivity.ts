import { tabs, tasks } from '../tabState/tabState.ts'
import { tabBar } from './tabBar.ts'

const REFRESH_INTERVAL = 7500

/** Lets the tabs that were not used for a while step back in the strip. */
export const tabActivity = {
  minFadeAge: 330_000,

  refresh(): void {
    requestAnimationFrame(() => {
      const now = Date.now()
      tabs.forEach(tab => {
        const isIdle = !tab.selected && now - tab.lastActivity > tabActivity.minFadeAge
        tabBar.getTab(tab.id)?.classList.toggle('fade', isIdle)
      })
    })
  },

  initialize(): void {
    setInterval(tabActivity.refresh, REFRESH_INTERVAL)
    tasks.on('tab-selected', tabActivity.refresh)
  },
}
