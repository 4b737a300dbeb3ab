import { mayLeadTo } from '../../ext/addresses.ts'
import { tabEditor } from '../navbar/tabEditor.ts'
import { tabs } from '../tabState/tabState.ts'
import { droppedAddress } from '../util/droppedFile.ts'
import { settings } from '../util/settings/settings.ts'
import { tabRecord, webviews } from '../webviews/webviews.ts'
import { browserUI } from './browserUI.ts'

function open(address: string): void {
  const selected = tabs.getSelected()
  if (selected !== null && (tabEditor.isShown || tabs.isEmpty())) {
    webviews.update(selected, address)
    tabEditor.hide()
    return
  }
  const tabId = tabs.add({ url: address, private: tabRecord(selected)?.private })
  const openInBackground = settings.get('openTabsInForeground') !== true
  browserUI.addTab(tabId, { enterEditMode: false, openInBackground })
}

/** The window system lets nothing be dropped where the window can be moved. No pointer moves until the drag is over. */
function openDragAreas(): void {
  const { classList } = document.documentElement
  const close = () => classList.remove('takes-drops')
  const openAll = () => {
    classList.add('takes-drops')
    addEventListener('pointermove', close, { once: true })
  }
  addEventListener('dragenter', openAll)
  // On its way from the page to the tab strip a quick hand may enter nothing else.
  webviews.bindEvent('drag-started', openAll)
}

/** Files and links that the user drops on the tab strip open as tabs. */
export const tabDropTarget = {
  initialize(): void {
    openDragAreas()
    const strip = document.getElementById('navbar') as HTMLElement
    strip.addEventListener('dragover', event => event.preventDefault())
    strip.addEventListener('drop', async event => {
      event.preventDefault()
      const text = event.dataTransfer?.getData('text/plain') ?? ''
      const address = (await droppedAddress(event.dataTransfer)) || (mayLeadTo(text) && text)
      if (address) open(address)
    })
  },
}
