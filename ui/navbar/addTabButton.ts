import { browserUI } from '../browserUI.ts'
import { tabs } from '../tabState/tabState.ts'

const button = document.getElementById('add-tab-button') as HTMLButtonElement

export const addTabButton = {
  initialize(): void {
    button.hidden = false
    button.addEventListener('click', () => browserUI.addTab(tabs.add({}, { atEnd: true })))
  },
}
