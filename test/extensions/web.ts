import { createServer, type IncomingHttpHeaders } from 'node:http'
import { listen } from '../support/listen.ts'

export interface Web {
  /** On 127.0.0.1, or on another name of this computer. */
  at(name: string, host?: string): string
  /** The headers of the last request for each name. */
  asked: Map<string, IncomingHttpHeaders>
  close(): void
}

/**
 * "OTHER" in a file is the same server as another site. A file whose name begins with "strict" comes with a policy, and
 * one that begins with "locked" only to who signs in.
 */
export async function openWeb(files: Record<string, string>): Promise<Web> {
  const asked: Web['asked'] = new Map()
  const server = createServer(({ url = '', headers }, response) => {
    const name = url.slice(1).replace(/\?.*/, '')
    const isScript = name.endsWith('.js')
    asked.set(name, headers)
    const type = name.endsWith('.pdf') ? 'application/pdf' : isScript ? 'text/javascript' : 'text/html'
    response.setHeader('Content-Type', type)
    response.setHeader('Cache-Control', 'no-store')
    if (name.startsWith('strict')) {
      response.setHeader('Content-Security-Policy', "default-src 'self'; require-trusted-types-for 'script'")
    }
    if (name.startsWith('locked') && !headers.authorization) {
      response.writeHead(401, { 'WWW-Authenticate': 'Basic realm="vault"' })
    }
    if (name.startsWith('to-')) response.writeHead(302, { Location: `/${name.slice(3)}` })
    const text = (files[name] ?? '').replaceAll('OTHER', `http://other.localhost:${port}`)
    response.end(isScript ? text : `<!doctype html><title>${name}</title>${text}`)
  })
  const { port, close } = await listen(server)
  return {
    at: (name, host = '127.0.0.1') => `http://${host}:${port}/${name}`,
    asked,
    close,
  }
}
