import type { NetworkEvent } from '../../platform/pages/networkEvents.ts'
import type { PageView } from '../../platform/pages/pageView.ts'
import { siteOf } from '../sites/siteOf.ts'

const siteAt = (url: string) => siteOf(new URL(url).hostname)

export interface OpenRequests {
  /** Whether one goes on, but for those whose answers have come for `patience` ms: one that no script reads never ends. */
  any(patience?: number): boolean
  /** What the page's own site has answered where it could not serve one, unless it did at a later try. */
  failure(): string | undefined
  stop(): void
}

/** Follows what a page's scripts ask servers for from now on, as far as the engine tells of the page's requests. */
export function followRequests(page: PageView): OpenRequests {
  const { inspector } = page
  const open = new Map<string, string>()
  const answered = new Map<string, number>()
  const failed = new Map<string, string>()
  const hear = (event: NetworkEvent) => {
    // A later try can have another query.
    if (event.kind === 'started' && /^(fetch|xhr)$/.test(event.type))
      open.set(event.id, event.url.replace(/\?.*/, ''))
    if (event.kind === 'ended') open.delete(event.id)
    const url = event.kind === 'answered' && open.get(event.id)
    if (!url) return
    answered.set(event.id, Date.now())
    const { status, statusText } = event.head
    if (status >= 500) failed.set(url, `${status} ${statusText}`.trim())
    else failed.delete(url)
  }
  inspector.on('network', hear)
  return {
    any: (patience = Infinity) =>
      [...open.keys()].some(id => Date.now() - (answered.get(id) ?? Date.now()) < patience),
    failure: () => [...failed].find(([url]) => siteAt(url) === siteAt(page.url))?.[1],
    stop: () => inspector.off('network', hear),
  }
}
