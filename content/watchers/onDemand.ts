import { WATCHER_PAGE_SCRIPT, type WatcherPageScript } from '../../messages/watchers.ts'
import { renderedText } from '../skills/describe.ts'
import { priceText } from './priceText.ts'
import { findPart } from './row.ts'

const MAX_TEXT = 200_000

function partOf(selector: string, row: string): Element | null {
  try {
    return selector ? findPart(selector, row) : document.body
  } catch {
    return null
  }
}

/** Not part of the script that every page gets: a check brings it along. */
const script: WatcherPageScript = {
  read({ selector, row = '' }, isForPrice) {
    const part = partOf(selector, row)
    if (!part) return selector ? null : ''
    const drawn = renderedText(part)
    const text = drawn && isForPrice ? priceText(part) : drawn || (selector && part.textContent) || ''
    return text.trim().slice(0, MAX_TEXT)
  },
}
Object.assign(globalThis, { [WATCHER_PAGE_SCRIPT]: script })
