import type { Protocol } from 'devtools-protocol'
import { swallow } from '../debug.ts'
import { fromEngineAddress, isInternalAddress } from '../internalPages.ts'
import { isLocalAddress } from '../localFiles.ts'
import type { RequestStep } from '../requests.ts'
import type { PageContext } from './context.ts'
import { callWindow } from './guest.ts'
import type { LivePage } from './livePage.ts'
import type { PageView } from './pageView.ts'

interface AskedWindow {
  /** The number of the element's question. */
  id: number
  url: string
  target: Protocol.Target.TargetInfo | undefined
}

/**
 * Makes a page of the window that another page asked for. The engine takes no scripts from us before the window's
 * first document is there, so that one stays empty; the reload after it keeps the opener, the window's name and
 * what a form sent.
 */
export function adoptWindow(
  context: PageContext,
  opener: PageView,
  live: LivePage,
  { id, url, target }: AskedWindow,
): PageView {
  const { guest } = live
  const options = { partition: opener.partition, window: guest.window, bounds: opener.bounds }
  if (!target || isInternalAddress(url) || isLocalAddress(url)) {
    // Nothing ties it to its opener, or nothing may.
    callWindow(guest.window, 'refuseWindow', id).catch(swallow)
    const page = context.create(options)
    page.load(fromEngineAddress(url))
    return page
  }
  const isFromServer = /^https?:/i.test(url)
  if (isFromServer) context.emptyAtFirst.add(target.targetId)
  const page = context.create(options, () =>
    context.livePages.adopt(live, id, target.targetId, opener.bounds),
  )
  if (isFromServer) page.reload()
  return page
}

export const emptyFirstDocuments =
  (frameIds: Set<string>): RequestStep =>
  ({ type, frameId }) => {
    if (type !== 'Document' || !frameIds.delete(frameId)) return undefined
    const headers = { 'Content-Type': 'text/html', 'Cache-Control': 'no-store' }
    return { action: 'answer', status: 200, headers, body: Buffer.alloc(0) }
  }
