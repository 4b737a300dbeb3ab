import type { RequestStep } from '../requests.ts'
import type { PageContext } from './context.ts'
import type { Guest } from './guest.ts'

/** Holds all frames of a guest to a rule, for as long as it lives. */
export function fence(
  { engine, fences }: PageContext,
  { session, targetId }: Guest,
  mayLoad: (url: string) => boolean,
): void {
  const frameIds: string[] = []
  const add = (frameId: string) => {
    frameIds.push(frameId)
    fences.set(frameId, mayLoad)
  }
  add(targetId)
  session.on('Page.frameAttached', ({ frameId }) => add(frameId))
  // The engine begins to load a link's new window before anybody has allowed it.
  const stop = engine.browser.on('Target.targetCreated', ({ targetInfo }) => {
    if (targetInfo.openerId === targetId) add(targetInfo.targetId)
  })
  session.onEnd(() => {
    stop()
    for (const frameId of frameIds) fences.delete(frameId)
  })
}

export const keepInside =
  (fences: PageContext['fences']): RequestStep =>
  ({ type, frameId, url }) =>
    type === 'Document' && fences.get(frameId)?.(url) === false ? { action: 'stay' } : undefined
