import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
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

async function answer(folder: string, request: IncomingMessage, response: ServerResponse): Promise<void> {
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
  const found = file ? await stat(file).catch(() => undefined) : undefined
  if (!file || !found?.isFile()) {
    response.writeHead(404, { 'content-type': 'text/plain' }).end('not found')
    return
  }
  response.writeHead(200, { 'content-type': contentType(file), 'content-length': found.size })
  createReadStream(file).pipe(response)
}

/** Serves the interface's files to the interface and to nobody else, on a free port of this computer. */
export async function serveApp(folder: string): Promise<{ port: number; close(): void }> {
  const server: Server = createServer((request, response) => {
    answer(folder, request, response).catch(() => response.destroy())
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
