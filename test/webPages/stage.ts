import { once } from 'node:events'
import { createReadStream } from 'node:fs'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { contentType, fileInside } from '../../platform/files.ts'
import { clickMouse, xdotool } from '../support/pointer.ts'
import { keepTrying } from '../support/wait.ts'

/**
 * A page that does something and tells the server what came of it, so that no debugger has to look at it.
 *
 * In all its texts `OTHER` is the address of the same folder on another site. Each of its pages can call `report(value)`,
 * `pause(ms)`, `heard(target)` for the data of the next message, and `seen(name)` for the requests that a file got.
 */
export interface Act {
  /** The body of an async function; what it returns is reported. */
  script?: string
  html?: string
  /** Clicks the page with this button, after which the script runs. An element `#go` covers the page. */
  click?: 1 | 2
  /** Further files of its folder: a text, or an answer with a status and headers. */
  files?: Record<string, string | { status?: number; headers?: Record<string, string>; body?: string }>
}

export interface Played {
  address: string
  /** Waits for the page's report. */
  report(): Promise<unknown>
  /** What the server was asked for under this name. */
  seen(name: string): Seen[]
}

export interface Stage {
  /** "http://127.0.0.1:PORT" */
  address: string
  /** Gives the act a folder, without opening it. */
  set(act: Act): Played
  /** Has the act's page opened, and clicks it if it wants that. */
  play(act: Act, open: (address: string) => Promise<unknown>): Promise<Played>
  close(): void
}

type Seen = Record<string, string | undefined>

const SEEN_HEADERS = ['referer', 'cookie', 'authorization', 'cache-control', 'sec-fetch-site', 'sec-ch-ua']
const PACKAGES = 'test/node_modules'

const helpers = (folder: string) => `<!doctype html><meta charset="utf-8">
  <style>#go { position: fixed; inset: 0; width: 100%; height: 100% } html::after { content: '.' }</style><script>
  const report = value => navigator.sendBeacon('${folder}report', JSON.stringify([value]))
  const pause = ms => new Promise(done => setTimeout(done, ms))
  const heard = target => new Promise(done => { target.onmessage = event => done(event.data) })
  const seen = async name => (await fetch('${folder}seen?' + name)).json()
  // Until a page has painted something, the engine drops clicks.
  const isPainted = () => performance.getEntriesByName('first-contentful-paint').length > 0
  // A frame that is not there yet leaves the pointer to the page around it.
  addEventListener('mousemove', ({ target }) =>
    isPainted() && target.localName !== 'iframe' && navigator.sendBeacon('${folder}pointer'))
</script>`

function firstPage({ script, html = '', click }: Act): string {
  if (!script) return html
  const run = `(async () => { ${script} })().then(value => value === undefined || report(value), error => report(String(error)))`
  return `<body>${html}<script>${click ? `addEventListener('click', () => ${run})` : run}</script>`
}

export async function openStage(): Promise<Stage> {
  const acts: { act: Act; requests: Map<string, Seen[]> }[] = []

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<unknown> {
    const { pathname, search } = new URL(request.url ?? '', 'http://stage')
    const [, first = '', ...rest] = pathname.split('/')
    const name = rest.join('/')
    if (first === 'npm') {
      response.setHeader('Content-Type', contentType(name))
      return createReadStream(fileInside(PACKAGES, name) ?? '')
        .on('error', () => response.destroy())
        .pipe(response)
    }
    const { act, requests } = acts[Number(first)] ?? {}
    if (!act || !requests) return response.writeHead(404).end()
    if (name === 'seen') return response.end(JSON.stringify(requests.get(search.slice(1)) ?? []))

    const headers = SEEN_HEADERS.map(header => [header, request.headers[header]])
    const seen = { method: request.method, body: await text(request), ...Object.fromEntries(headers) }
    requests.set(name, [...(requests.get(name) ?? []), seen])

    const file = name === '' ? firstPage(act) : (act.files?.[name] ?? '')
    const { status = 200, headers: own = {}, body = '' } = typeof file === 'string' ? { body: file } : file
    const isPage = !name.includes('.')
    const fill = (content: string) => content.replaceAll('OTHER', `http://localhost:${port}/${first}`)
    response.setHeader('Content-Type', isPage ? 'text/html' : contentType(name))
    for (const [header, value] of Object.entries(own)) response.setHeader(header, fill(value))
    const isSignedIn = status === 401 && request.headers.authorization
    return response
      .writeHead(isSignedIn ? 200 : status)
      .end((isPage ? helpers(`/${first}/`) : '') + fill(body))
  }

  const server = createServer((request, response) =>
    answer(request, response).catch(() => response.destroy()),
  )
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const { port } = server.address() as AddressInfo
  const address = `http://127.0.0.1:${port}`

  function set(act: Act): Played {
    const requests = new Map<string, Seen[]>()
    const seen = (name: string) => requests.get(name) ?? []
    return {
      address: `${address}/${acts.push({ act, requests }) - 1}/`,
      seen,
      report: async () => JSON.parse(await keepTrying('a report', () => seen('report')[0]?.body))[0],
    }
  }

  return {
    address,
    set,
    async play(act, open) {
      const played = set(act)
      await open(played.address)
      if (!act.click) return played
      await keepTrying('the page feels the pointer', () => {
        xdotool('mousemove', 501, 400, 'mousemove', 500, 400)
        return played.seen('pointer').length
      })
      clickMouse(act.click)
      return played
    },
    close() {
      server.closeAllConnections()
      server.close()
    },
  }
}
