import { tabs } from '../tabState/tabState.ts'
import { browserUI } from './browserUI.ts'

const button = document.getElementById('add-tab-button') as HTMLButtonElement

export const addTabButton = {
  initialize(): void {
    button.addEventListener('click', () => browserUI.addTab(tabs.add({}, { atEnd: true })))
  },
}
