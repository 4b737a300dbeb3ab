import { setTimeout as sleep } from 'node:timers/promises'
import { swallow } from '../../../platform/debug.ts'
import type { FrameSender, PageView } from '../../../platform/pages/pageView.ts'
import { getWindowFromViewContents } from '../../tabs/viewManager.ts'
import { sendToAllWindows, windows } from '../../windows/windows.ts'
import { installFromStore, installLabel } from './installFromStore.ts'
import { parseStoreId } from './store.ts'

/** The store's own button would install past our list and our question: ours stands in its pages, too. */

const CLICK_PAUSE = 3000
/** How long the button tells how an install has ended. */
const SHOWN_FOR = { success: 2500, failure: 4000 }

const lastClicks = new WeakMap<PageView, number>()

function setStoreButton(page: PageView, label?: string): void {
  const id = parseStoreId(page.url)
  const usual = id ? installLabel(id) : ''
  const isBusy = label !== undefined && label !== usual
  page.send('extensions:storeButton', id ? { id, label: label ?? usual, isBusy } : null).catch(swallow)
}

/** On a page that belongs to no extension it goes. */
export const refreshStoreButton = (page: PageView): void => {
  if (!page.isDestroyed) setStoreButton(page)
}

/** A click counts only for the extension whose page it was in. */
export async function installFromPage({ page, frameId }: FrameSender, id: string): Promise<void> {
  if (frameId !== page.documentId || id !== parseStoreId(page.url)) return
  if (Date.now() - (lastClicks.get(page) ?? 0) < CLICK_PAUSE) return
  lastClicks.set(page, Date.now())
  const win = getWindowFromViewContents(page) ?? windows.getCurrent()
  const result = await installFromStore(id, win, label => {
    // The user may have gone on to another extension, whose button has nothing to tell of this one.
    if (parseStoreId(page.url) === id) setStoreButton(page, label)
  })
  lastClicks.delete(page)
  if (!result.ok && !result.canceled && !result.busy)
    sendToAllWindows('extensions:installFailed', { id, error: result.error })
  if (result.ok) await sleep(SHOWN_FOR.success)
  else if (!result.canceled) await sleep(SHOWN_FOR.failure)
  refreshStoreButton(page)
}
