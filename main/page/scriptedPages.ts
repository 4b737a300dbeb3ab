import type { PageView } from '../../platform/pages/pageView.ts'

/** Pages in which the model's code has run. It may still be there, waiting for a password. */
export const jsRanSinceLoad = new WeakSet<PageView>()

/** Such a page and a window that it has opened can read each other, whatever either loads afterwards. */
export const inReachOfScript = new WeakSet<PageView>()

export const isScripted = (page: PageView): boolean => jsRanSinceLoad.has(page) || inReachOfScript.has(page)

export function noteLinkedWindow(opener: PageView, opened: PageView): void {
  if (isScripted(opener)) inReachOfScript.add(opener).add(opened)
}
