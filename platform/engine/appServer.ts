import { readFile } from 'node:fs/promises'
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { contentType, fileInside } from '../files.ts'
import { MANIFEST } from './app.ts'

/**
 * The app's own requests carry exactly these headers. Web pages can reach this server too, but never send all
 * three. Another program could forge them, so nothing lives here but the program's own files.
 */
function comesFromTheApp({ headers }: IncomingMessage): boolean {
  return (
    headers['sec-fetch-site'] === 'none' &&
    headers['sec-fetch-mode'] === 'no-cors' &&
    headers['sec-fetch-dest'] === 'empty'
  )
}

/** What a page of the interface can be made to wait for: its document, or the script that runs it. */
export type HeldPart = 'document' | 'script'

const PARTS: readonly [ending: string, part: HeldPart][] = [
  ['.html', 'document'],
  ['/index.js', 'script'],
]

async function answer(
  folder: string,
  whenReady: (part: HeldPart) => Promise<unknown>,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  if (request.method !== 'GET' || !comesFromTheApp(request)) {
    response.writeHead(403).end()
    return
  }
  const { pathname } = new URL(request.url ?? '/', 'http://app')
  if (pathname === '/.well-known/manifest.webmanifest') {
    response.writeHead(200, { 'content-type': 'application/manifest+json' }).end(JSON.stringify(MANIFEST))
    return
  }
  const file = fileInside(folder, pathname === '/' ? '/index.html' : pathname)
  const content = file && (await readFile(file).catch(() => undefined))
  if (!content) {
    response.writeHead(404, { 'content-type': 'text/plain' }).end('not found')
    return
  }
  const part = PARTS.find(([ending]) => pathname.endsWith(ending))?.[1]
  if (part) await whenReady(part)
  response.writeHead(200, {
    'content-type': contentType(file),
    'content-length': content.length,
    // Out of a cache it would not wait.
    ...(part && { 'cache-control': 'no-store' }),
  })
  response.end(content)
}

/**
 * Serves the interface's files to the interface and to nobody else, on a free port of this computer. Some parts wait
 * until `whenReady` has settled for them.
 */
export async function serveApp(
  folder: string,
  whenReady: (part: HeldPart) => Promise<unknown>,
): Promise<{ port: number; close(): void }> {
  const server: Server = createServer((request, response) => {
    answer(folder, whenReady, request, response).catch(() => response.destroy())
  })
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject)
    server.listen(0, '127.0.0.1', resolve)
  })
  return {
    port: (server.address() as AddressInfo).port,
    close() {
      server.close()
      server.closeAllConnections()
    },
  }
}
