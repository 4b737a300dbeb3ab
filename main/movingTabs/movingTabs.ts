import { swallow } from '../../platform/debug.ts'
import { platform } from '../../platform/index.ts'
import type { PageView } from '../../platform/pages/pageView.ts'
import { handle } from '../../platform/router.ts'
import type { NativeWindow } from '../../platform/windows/nativeWindow.ts'
import { getView } from '../tabs/viewManager.ts'
import { mayLoseWork, mayMovePages } from '../windows/unsavedWork.ts'
import { windows } from '../windows/windows.ts'

/** An advertisement that hangs must not hold up the tab. */
const ANSWER_LIMIT = 1000

/** What the page has given its own site since can be the text that the user had typed by then. */
async function losesText(page: PageView): Promise<boolean> {
  const times = (await page.askFrames('usersTextUntil', ANSWER_LIMIT)) as (number | undefined)[]
  // It brings a long list, which would hold up the start.
  const { siteAt } = await import('../sites/siteOf.ts')
  const site = siteAt(page.url)
  const sent = [...platform.pages.sendings(page)].filter(([origin]) => siteAt(origin) === site)
  const sentAt = Math.max(0, ...sent.map(([, time]) => time))
  return times.some((time = 0) => time > sentAt)
}

/** The question lies in the window that shows the page. Whatever the answer, the user goes on where they came from. */
async function mayMoveTab(id: string, window: NativeWindow): Promise<boolean> {
  const page = getView(id)
  if (!page?.live) return true
  let isAsked = false
  const onAsk = () => {
    isAsked = true
    const shownIn = page.window ?? window
    shownIn.send('showAskingTab', id)
    shownIn.focus().catch(swallow)
  }
  const mayMove = await page.mayMove(onAsk, () => losesText(page))
  if (isAsked) window.focus().catch(swallow)
  return mayMove
}

/** A page that the user sees asks them itself; about all others they are asked where they are. */
async function mayMoveTabsTo(
  { ids, windowId }: { ids: string[]; windowId: string },
  window: NativeWindow,
): Promise<boolean> {
  const next = windows.entries().find(({ id }) => id === windowId)?.win
  if (!next) return true
  const moving = ids.flatMap(id => {
    const page = getView(id)
    return page?.live && !page.isIn(next) ? { id, page } : []
  })
  for (const { id, page } of moving) if (page.window && !(await mayMoveTab(id, window))) return false
  const atRisk = await Promise.all(
    moving.map(async ({ page }) => {
      const isAtRisk = !page.window && ((await mayLoseWork(page)) || (await losesText(page)))
      return isAtRisk ? page : []
    }),
  )
  const hidden = atRisk.flat()
  if (!(await mayMovePages(hidden, window))) return false
  // Else the user would be asked again, each time the window comes back to their task.
  for (const page of hidden) page.settleIn(next)
  return true
}

/** A tab's page is loaded anew in another window, so the user is asked before one that would lose what they have put in. */
export function initialize(): void {
  handle('mayMoveTab', mayMoveTab)
  handle('mayMoveTabsTo', mayMoveTabsTo)
}
