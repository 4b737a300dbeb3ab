import type { OpenDialogOptions } from '../../messages/windows/windows.ts'
import { platform } from '../../platform/index.ts'
import type { PageView } from '../../platform/pages/pageView.ts'
import { outwaitTyping } from './attention.ts'
import { showOpenDialog } from './dialogs.ts'

/** Another window that shows the page makes its document anew. */
const INPUT_IS_GONE = ['hidden', 'shown', 'document-gone', 'destroyed'] as const

const lastAsked = new WeakMap<PageView, number>()

export const hasAskedForFiles = (page: PageView, since: number): boolean =>
  (lastAsked.get(page) ?? 0) >= since

/**
 * Lets the user choose files for a page while it is in front. One that isn't shown hears of a cancel, as in every
 * browser of the engine.
 */
export async function chooseFiles(
  wanted: OpenDialogOptions,
  page: PageView,
  frameId: string,
): Promise<string[]> {
  lastAsked.set(page, Date.now())
  if (!page.window) return []
  const gone = new AbortController()
  const end = () => gone.abort()
  for (const event of INPUT_IS_GONE) page.on(event, end)
  const stop = platform.pages.onceLeft(frameId, end)
  try {
    const isUnexpected = await outwaitTyping(page.window)
    const asked = { parent: page.window, isForPage: true, isUnexpected, signal: gone.signal }
    return await showOpenDialog({ ...wanted, ...asked })
  } finally {
    stop()
    for (const event of INPUT_IS_GONE) page.off(event, end)
  }
}
