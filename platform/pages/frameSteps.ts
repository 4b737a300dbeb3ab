import type { Session } from '../protocol/session.ts'
import type { FrameDocument } from './frames.ts'
import { isFirstPage, startedAddress } from './guest.ts'
import type { LivePage } from './livePage.ts'

/** How far a frame of a page has come. Told at once, ahead of the page's own events, which may wait for a status. */
export type FrameStep =
  | { type: 'started'; frameId: string; url: string }
  | { type: 'committed' | 'moved' | 'parsed' | 'loaded' | 'left'; document: FrameDocument }

/** Follows the documents of all frames, in all of the page's processes. */
export function followFrames({ guest, frames }: LivePage, tell: (step: FrameStep) => void): void {
  const shown = new Map<string, FrameDocument>()
  const loaded = new WeakSet<FrameDocument>()

  function leave(frameId: string): void {
    const document = shown.get(frameId)
    shown.delete(frameId)
    if (document) tell({ type: 'left', document })
  }

  function onCommitted(document: FrameDocument, isError: boolean): void {
    leave(document.frameId)
    if (isError || isFirstPage(document.url)) return
    shown.set(document.frameId, document)
    tell({ type: 'committed', document })
  }

  function reach(type: 'moved' | 'parsed' | 'loaded', document: FrameDocument | undefined): void {
    if (!document || shown.get(document.frameId) !== document) return
    if (type === 'loaded' && loaded.has(document)) return
    if (type === 'loaded') loaded.add(document)
    tell({ type, document })
  }

  function watch(session: Session): void {
    const ifOwn = (document?: FrameDocument) => (document?.session === session ? document : undefined)
    session.on('Page.frameStartedNavigating', started => {
      const { frameId, url, navigationType } = started
      if (/sameDocument/i.test(navigationType) || isFirstPage(url)) return
      tell({ type: 'started', frameId, url: startedAddress(guest, started) })
    })
    session.on('Page.domContentEventFired', () => reach('parsed', ifOwn(frames.main)))
    session.on('Page.loadEventFired', () => reach('loaded', ifOwn(frames.main)))
    session.on('Page.frameStoppedLoading', ({ frameId }) => {
      const document = ifOwn(shown.get(frameId))
      if (!document?.isMainFrame) reach('loaded', document)
    })
  }

  frames.on('committed', onCommitted)
  frames.on('found', onCommitted)
  frames.on('moved', document => reach('moved', document))
  frames.on('ended', leave)
  frames.on('session', watch)
  frames.sessions().forEach(watch)
}
