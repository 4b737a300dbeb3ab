import type { NetworkEvent } from '../../platform/pages/networkEvents.ts'
import type { PageView } from '../../platform/pages/pageView.ts'
import { siteAt } from '../sites/siteOf.ts'

/** Many a site goes on counting clicks where nobody takes them any more. */
const isMissing = (status: number) => status === 404 || status === 405 || status === 429

export interface OpenRequests {
  /** Whether one goes on, but for those whose answers have come for `patience` ms: one that no script reads never ends. */
  any(patience?: number): boolean
  /** What the page's own site has answered where it could not serve one, unless it did at a later try. */
  failure(): string | undefined
  /** What it has answered where it took nothing of what was sent. */
  refusal(): string | undefined
  stop(): void
}

/** Follows what a page's scripts ask servers for from now on, as far as the engine tells of the page's requests. */
export function followRequests(page: PageView): OpenRequests {
  const { inspector } = page
  const open = new Map<string, string>()
  const answered = new Map<string, number>()
  const failed = new Map<string, { status: number; statusText: string }>()
  let hasTaken = false
  const hear = (event: NetworkEvent) => {
    // A later try can have another query.
    if (event.kind === 'started' && /^(fetch|xhr)$/.test(event.type))
      open.set(event.id, `${event.method} ${event.url.replace(/\?.*/, '')}`)
    if (event.kind === 'ended') open.delete(event.id)
    const request = event.kind === 'answered' && open.get(event.id)
    if (!request) return
    answered.set(event.id, Date.now())
    if (event.head.status < 400 && !request.startsWith('GET ')) hasTaken = true
    if (event.head.status >= 400) failed.set(request, event.head)
    else failed.delete(request)
  }
  const firstFailed = (isMeant: (method: string, status: number) => boolean) => {
    for (const [request, { status, statusText }] of failed) {
      const [method = '', url = ''] = request.split(' ')
      if (isMeant(method, status) && siteAt(url) === siteAt(page.url)) return `${status} ${statusText}`.trim()
    }
    return undefined
  }
  inspector.on('network', hear)
  return {
    any: (patience = Infinity) =>
      [...open.keys()].some(id => Date.now() - (answered.get(id) ?? Date.now()) < patience),
    failure: () => firstFailed((_method, status) => status >= 500),
    refusal: () =>
      hasTaken ? undefined : firstFailed((method, status) => method !== 'GET' && !isMissing(status)),
    stop: () => inspector.off('network', hear),
  }
}
