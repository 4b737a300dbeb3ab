import { createServer, type ServerResponse } from 'node:http'
import { listen } from '../support/listen.ts'

/** Answers a download in place of sending the package. */
export type Fault = (response: ServerResponse) => void

export interface Store {
  /** For the program's environment. */
  environment: NodeJS.ProcessEnv
  /** What there is to download, by id. */
  packages: Map<string, Buffer | Fault>
  /** The ids that a download was asked for. */
  asked: string[]
  close(): void
}

const QUERY =
  /^response=redirect&prodversion=[\d.]+&acceptformat=crx2,crx3&x=id%3D([a-p]{32})%26installsource%3Dondemand%26uc$/

/** Under a strict policy, with a script that looks for the engine's own way to install. */
const PAGE = `<!doctype html><title>PATH</title><h1>PATH</h1>
  <script nonce="store">found = ['webstorePrivate', 'management'].filter(name => window.chrome?.[name])</script>`
const POLICY = "default-src 'self'; script-src 'nonce-store'; require-trusted-types-for 'script'"

/** Stands in for the Chrome Web Store: its pages, under whatever host, and the download of its packages. */
export async function openStore(): Promise<Store> {
  const packages: Store['packages'] = new Map()
  const asked: string[] = []
  const server = createServer(({ url = '' }, response) => {
    const [path = '', query = ''] = url.split('?')
    if (path === '/service/update2/crx') {
      const id = QUERY.exec(query)?.[1]
      if (!id) return void response.writeHead(400).end()
      asked.push(id)
      const answer = packages.get(id)
      if (typeof answer === 'function') return answer(response)
      const status = answer ? 302 : 404
      return void response.writeHead(status, { Location: `/packages/${id}.crx` }).end()
    }
    const packed = packages.get(/^\/packages\/(\w+)\.crx$/.exec(path)?.[1] ?? '')
    if (Buffer.isBuffer(packed)) return void response.end(packed)
    response.setHeader('Content-Type', 'text/html')
    response.setHeader('Content-Security-Policy', POLICY)
    response.end(PAGE.replaceAll('PATH', path))
  })
  const { port, close } = await listen(server)
  return {
    environment: { CORVELLA_TEST_SERVICES: `http://127.0.0.1:${port}` },
    packages,
    asked,
    close,
  }
}
