import type { Protocol } from 'devtools-protocol'
import { WORLD } from '../inPage/wire.ts'
import type { CoverPage } from '../inWindow/guestWire.ts'
import type { FrameDocument, ScriptedDocument } from '../pages/frames.ts'
import type { PageView } from '../pages/pageView.ts'
import type { Session } from '../protocol/session.ts'
import { toStandInAddress } from './standIn.ts'

/** A page of an extension that lies over its stand-in in a tab. */
export interface Cover {
  /** Both go to the stand-in, from which the tab has them. */
  setTitle(title: string): void
  setAddress(url: string): void
  remove(): void
}

/** The page is loaded once `isReady` settles. */
export function coverStandIn(
  page: PageView,
  standIn: FrameDocument,
  isReady: Promise<unknown>,
  shown: Omit<CoverPage, 'url'>,
): Cover {
  const { guest, frames } = page.live!
  let isRemoved = false
  const inStandIn = (code: string) => void frames.evaluate(standIn, code).catch(() => {})
  isReady.then(
    () => (isRemoved ? undefined : guest.command('cover', { url: standIn.url, ...shown })),
    () => {},
  )
  return {
    setTitle: title => inStandIn(`document.title = ${JSON.stringify(title)}`),
    setAddress(url) {
      if (url !== standIn.url)
        inStandIn(`history.replaceState(null, '', ${JSON.stringify(toStandInAddress(url))})`)
    },
    remove() {
      isRemoved = true
      guest.command('cover', null)
    },
  }
}

/** Those of a page that covers a tab's own, and of the frames in it that share its process. */
export async function documentsIn(session: Session): Promise<ScriptedDocument[]> {
  const framesOf = ({ frame, childFrames = [] }: Protocol.Page.FrameTree): Protocol.Page.Frame[] => [
    frame,
    ...childFrames.flatMap(framesOf),
  ]
  const { frameTree } = await session.send('Page.getFrameTree')
  return Promise.all(
    framesOf(frameTree).map(async ({ id: frameId, parentId }) => {
      const world = { frameId, worldName: WORLD }
      const { executionContextId: contextId } = await session.send('Page.createIsolatedWorld', world)
      return { frameId, parentId, isMainFrame: frameId === frameTree.frame.id, session, contextId }
    }),
  )
}
