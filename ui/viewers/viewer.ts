import { viewerAddress } from '../../ext/viewers/addresses.ts'
import { tabRecord, webviews } from '../webviews/webviews.ts'

/** The window's side of a page that shows a document in place of the engine. */
export interface Viewer<Actions> {
  isShownIn(tabId: string): boolean
  open(tabId: string, url: string): void
  /** Has the page do something, and gives its answer. */
  run(tabId: string, action: keyof Actions & string): Promise<unknown>
  /** Loads the page anew whenever its address changes in place: it must show what its address names. */
  guardAddress(): void
}

export function createViewer<Actions>(address: string, name: string): Viewer<Actions> {
  return {
    isShownIn: tabId => tabRecord(tabId)?.url.startsWith(address) === true,
    open: (tabId, url) => webviews.update(tabId, viewerAddress(address, url)),
    run: (tabId, action) =>
      webviews.callAsync(tabId, 'executeJavaScript', `parentProcessActions.${action}()`),

    guardAddress() {
      webviews.bindEvent('did-navigate-in-page', (tabId, url) => {
        if (!url.startsWith(address)) return
        console.warn(`Resetting ${name} because in-page navigation occurred`)
        webviews.call(tabId, 'reload')
      })
    },
  }
}
