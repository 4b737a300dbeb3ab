import {
  isNumberMode,
  isTextMode,
  WATCHER_PAGE_SCRIPT,
  type WatcherPageScript,
} from '../../messages/watchers.ts'
import { isVisible, ownText, renderedText } from '../pageElements/describe.ts'
import { priceText } from './priceText.ts'
import { coreOf, findAround, findPart, findValue, pickedIn, scrollTo } from './row.ts'

const MAX_TEXT = 200_000

type Watched = Parameters<WatcherPageScript['read']>[0]

function partOf({ selector, row = '', mode, wasRead }: Watched): Element | null {
  if (!selector) return document.body
  try {
    const part = findPart(selector, row) ?? (isNumberMode(mode) ? null : findValue(selector, row))
    if (part) return part
    scrollTo(selector)
    // A text can take its part with it as it comes or goes. Then what stood around that tells.
    return wasRead && (isTextMode(mode) || (mode === 'changes' && row)) ? findAround(selector, row) : null
  } catch {
    return null
  }
}

/** The engine leaves it out of a part's text. */
const textOnButtons = (part: Element) =>
  [...part.querySelectorAll('input')].filter(isVisible).map(ownText).filter(Boolean)

/** The engine gives no text of what a page leaves undrawn until one scrolls there. */
function drawAll(): void {
  for (const each of document.querySelectorAll<HTMLElement>('body *'))
    if (getComputedStyle(each).contentVisibility === 'auto') each.style.contentVisibility = 'visible'
}

/** Not part of the script that every page gets: a check brings it along. */
const script: WatcherPageScript = {
  read(watched) {
    const { selector, mode } = watched
    drawAll()
    const found = partOf(watched)
    if (!found) return selector ? null : ''
    const part = mode === 'changes' ? pickedIn(found, selector) : found
    const drawn = renderedText(part)
    const text =
      drawn && isNumberMode(mode) ? priceText(coreOf(part, selector)) : drawn || (selector && ownText(part))
    const lines = isTextMode(mode) ? [text, ...textOnButtons(part)] : [text]
    return lines.join('\n').trim().slice(0, MAX_TEXT)
  },
}
Object.assign(globalThis, { [WATCHER_PAGE_SCRIPT]: script })
