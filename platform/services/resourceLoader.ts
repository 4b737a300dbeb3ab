import type { Engine } from '../engine/engine.ts'
import { runInExtension } from './ownExtension.ts'

export interface Resource {
  /** As the server calls it, without parameters: "image/png"; it may be wrong. */
  type: string
  body: Buffer
}

export interface ResourceLimits {
  /** In bytes. */
  size: number
  /** In milliseconds. */
  time: number
}

/**
 * Loads addresses for the browser itself: through the engine's proxy and cache, without the cookies of any site. Gives
 * nothing for what is missing, too large or too slow.
 */
export type ResourceLoader = (url: string, limits: ResourceLimits) => Promise<Resource | undefined>

const SCRIPT = `
  const load = async (url, limits) => {
    const over = new AbortController()
    const timer = setTimeout(() => over.abort(), limits.time)
    try {
      const options = { credentials: 'omit', cache: 'force-cache', referrerPolicy: 'no-referrer', signal: over.signal }
      const response = await fetch(url, options)
      if (!response.ok) return null
      const chunks = []
      let size = 0
      for await (const chunk of response.body) {
        size += chunk.length
        if (size > limits.size) return null
        chunks.push(chunk)
      }
      const blob = new Blob(chunks)
      const type = (response.headers.get('content-type') ?? '').split(';')[0].trim().toLowerCase()
      return { type, body: (await blob.bytes()).toBase64() }
    } catch {
      return null
    } finally {
      clearTimeout(timer)
      over.abort()
    }
  }`

export function createResourceLoader(engine: Engine, folder: string): ResourceLoader {
  const loader = runInExtension(engine, {
    name: 'loader',
    folder,
    manifest: { host_permissions: ['<all_urls>'], background: { service_worker: 'worker.js' } },
    files: { 'worker.js': '' },
    host: { type: 'service_worker', file: 'worker.js' },
    script: SCRIPT,
  })
  return async (url, limits) => {
    const answer = (await loader.call('load', url, { ...limits })) as { type: string; body: string } | null
    return answer ? { type: answer.type, body: Buffer.from(answer.body, 'base64') } : undefined
  }
}
