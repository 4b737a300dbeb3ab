import type { PageView } from '../../platform/pages/pageView.ts'
import { sinceTyping, waitForPause } from '../../platform/pages/remote/keyboardLoan.ts'
import type { NativeWindow } from '../../platform/windows/nativeWindow.ts'

/** What ends the wait for a hidden tab. */
const NEWS = ['shown', 'document-gone', 'destroyed'] as const
const TYPING_IS_OVER = 500

/**
 * What a page asks of the user waits for its tab: over another one it would pass for that one's question, and take what
 * is typed there. False when the page goes on to another document, or ends, without being seen.
 */
export async function whenShown(page: PageView): Promise<boolean> {
  if (!page.window && !page.isDestroyed) {
    await new Promise<void>(resolve => {
      const end = () => {
        for (const event of NEWS) page.off(event, end)
        resolve()
      }
      for (const event of NEWS) page.on(event, end)
    })
  }
  return page.window !== undefined
}

/**
 * Waits until a dialog that a page brings up would not cut off the user's words. Gives whether they have typed
 * since `start`, and so don't expect it.
 */
export async function outwaitTyping(window: NativeWindow, start = performance.now()): Promise<boolean> {
  await waitForPause(window, TYPING_IS_OVER)
  const passed = performance.now() - start
  return (await sinceTyping(window)) < passed
}
