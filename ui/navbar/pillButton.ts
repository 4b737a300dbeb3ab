import { tabs, tasks } from '../tabState/tabState.ts'
import { webviews } from '../webviews/webviews.ts'

/** A button inside the address pill, which would turn into its editor at the press. */
export function connectPillButton(button: HTMLElement, act: () => void): void {
  button.addEventListener('mousedown', event => {
    event.preventDefault()
    event.stopPropagation()
  })
  button.addEventListener('click', event => {
    event.stopPropagation()
    act()
  })
}

/** Tells when the selected tab may show something else than before. */
export function onShownPage(listener: () => void): void {
  const ofTab = (tabId: string) => tabId === tabs.getSelected() && listener()
  tasks.on('tab-selected', listener)
  tasks.on('tab-updated', (...[tabId, key]) => key === 'url' && ofTab(tabId))
  webviews.bindEvent('did-finish-load', ofTab)
}
