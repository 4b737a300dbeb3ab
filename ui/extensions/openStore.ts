import { STORE_URL } from '../../messages/extensions.ts'
import { tabs } from '../tabState/tabState.ts'
import { browserUI } from '../tabs/browserUI.ts'

export const openStore = (path = ''): void =>
  browserUI.addTab(tabs.add({ url: STORE_URL + path }), { enterEditMode: false })
