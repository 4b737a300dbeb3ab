import { sinceTyping } from '../../platform/pages/remote/keyboardLoan.ts'
import { typingInPages } from '../../platform/pages/remote/typing.ts'
import type { TabActions } from '../../platform/tabsPort/context.ts'
import { beforeSelecting } from '../agent/tools/selectedTab.ts'
import { uiRequest } from '../agent/uiRequest.ts'
import { getTabIDFromWebContents, getView, listenerOf } from '../tabs/viewManager.ts'
import { windows } from '../windows/windows.ts'

/** A tab that came to the front sooner after a key, or a click into a text, would get what the user is typing. */
const TYPING_IS_OVER = 3000

export const tabActions: TabActions = {
  async open(url, inBackground) {
    const window = windows.getCurrent()
    if (!window) throw new Error('Corvella has no open window.')
    const quiet = Math.min(await sinceTyping(window), typingInPages(window).sinceCaret)
    const isTyping = quiet < TYPING_IS_OVER
    const id = await uiRequest(window, 'open-tab', { url, inBackground: inBackground || isTyping })
    const page = id ? getView(id) : undefined
    if (!page) throw new Error('The window could not open a new tab.')
    return page
  },

  close: page => void page.emit('close-requested', { isAsked: false }),

  async activate(page) {
    const id = getTabIDFromWebContents(page)
    // Only the window that shows the tab's task takes it; else the first one switches to that task.
    const [first, ...others] = new Set([listenerOf(page), ...windows.byLastUse()])
    if (first && !page.window) await beforeSelecting(first)
    for (const window of [first, ...others]) {
      if (id && window && (await uiRequest(window, 'switch-tab', { id }))) return
    }
    if (!(id && first && (await uiRequest(first, 'show-tab', { id }))))
      throw new Error('The tab could not be shown.')
  },
}
