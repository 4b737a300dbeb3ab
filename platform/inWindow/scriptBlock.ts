import { ENGINE_ORIGIN } from '../shared/origin.ts'
import type { ControlledFrame } from './controlledFrame.ts'

const DOCUMENTS = {
  urlPatterns: ['*://*/*'],
  resourceTypes: ['main-frame', 'sub-frame'],
  blocking: true,
  includeHeaders: 'all',
} as const

/**
 * Keeps the scripts of web pages from running for as long as `isWanted` says so. The pages get a policy that forbids
 * them; switching scripts off in the engine would stop the program's own as well.
 */
export function blockScripts(element: ControlledFrame, isWanted: () => boolean): void {
  const interceptor = element.request.createWebRequestInterceptor(DOCUMENTS)
  interceptor.addEventListener('headersreceived', event => {
    if (!isWanted() || event.request.url.startsWith(`${ENGINE_ORIGIN}/`)) return
    const headers = new Headers(event.response.headers)
    headers.append('Content-Security-Policy', "script-src 'none'")
    event.setResponseHeaders(headers)
  })
}
