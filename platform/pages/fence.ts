import type { RequestStep } from '../requests.ts'
import type { PageContext } from './context.ts'
import type { Guest } from './guest.ts'

type Fences = PageContext['fences']

/** Holds all frames of a guest to a rule, for as long as it lives. */
export function fence(fences: Fences, { session, targetId }: Guest, mayLoad: (url: string) => boolean): void {
  const frameIds: string[] = []
  const add = (frameId: string) => {
    frameIds.push(frameId)
    fences.set(frameId, mayLoad)
  }
  add(targetId)
  session.on('Page.frameAttached', ({ frameId }) => add(frameId))
  session.onEnd(() => {
    for (const frameId of frameIds) fences.delete(frameId)
  })
}

export const keepInside =
  (fences: Fences): RequestStep =>
  ({ type, frameId, url }) =>
    type === 'Document' && fences.get(frameId)?.(url) === false ? { action: 'stay' } : undefined
