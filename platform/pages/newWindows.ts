import { swallow } from '../debug.ts'
import { fromEngineAddress, namesReservedHost } from '../internalPages.ts'
import type { PageContext } from './context.ts'
import { callWindow } from './guest.ts'
import type { LivePage } from './livePage.ts'
import type { PageView } from './pageView.ts'
import type { OpenedTarget } from './targets.ts'

interface AskedWindow {
  /** The number of the element's question. */
  id: number
  url: string
  target: OpenedTarget | undefined
}

/**
 * Makes a page of the window that another page asked for. It goes on with the load that its opener began: only that
 * one has the form's data, the referrer, the sandbox and the right cookies.
 */
export function adoptWindow(
  context: PageContext,
  opener: PageView,
  live: LivePage,
  { id, url, target }: AskedWindow,
): PageView {
  const { guest } = live
  const { partition, bounds, runsScripts } = opener
  const options = { partition, bounds, runsScripts, window: guest.window, opener }
  if (!target || (namesReservedHost(url) && !url.startsWith('blob:'))) {
    // Nothing ties it to its opener, or nothing may.
    callWindow(guest.window, 'refuseWindow', id).catch(swallow)
    if (target) context.targets.settleOpened(target.targetId, false)
    const page = context.create(options)
    page.load(fromEngineAddress(url))
    return page
  }
  const isAwaited = url !== '' && url !== 'about:blank'
  const page = context.create({ ...options, isAwaited }, standing =>
    context.livePages.adopt(live, id, target.targetId, { bounds, standing }),
  )
  page.whenReady().then(
    () => context.targets.settleOpened(target.targetId, true),
    () => context.targets.settleOpened(target.targetId, false),
  )
  return page
}
