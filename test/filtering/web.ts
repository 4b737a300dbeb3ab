import { createServer } from 'node:http'
import { listen } from '../support/listen.ts'

/** EasyList and EasyPrivacy name this host. */
export const ADS = 'http://ib.adnxs.com'

/** The browser asks for these by itself, also long after their page has gone. */
const ASKED_ANY_TIME = ['/favicon.ico', '/worker.js']

const PICTURE = '<svg xmlns="http://www.w3.org/2000/svg" width="8" height="8"/>'

const WORKER = `
  addEventListener('activate', event => event.waitUntil(clients.claim()))
  addEventListener('fetch', event => event.respondWith(fetch(event.request)))`

/** Asks a host for one thing of each kind. */
const ask = (host: string) => `
  <script src="${host}/script"></script><img src="${host}/picture"><iframe src="${host}/frame"></iframe>
  <script>fetched.push(fetch('${host}/fetch', { mode: 'no-cors' }))</script>`

const page = (body: string) => `<!doctype html><script>globalThis.fetched = []</script>${body}
  <script>addEventListener('load', () => Promise.allSettled(fetched).then(() => { globalThis.isDone = true }))</script>`

const PAGES: Record<string, (port: number) => string> = {
  '/news': () => page(ask(ADS) + ask('http://fine.example')),
  '/framed': port => page(`<iframe src="http://widget.localhost:${port}/widget"></iframe>`),
  '/widget': () =>
    page(ask(ADS).replace(/<script>.*/, '') + ask('http://fine.example').replace(/<script>.*/, '')),
  '/cached': () => page(`<img src="${ADS}/picture?cached">`),
  '/own': () => page('<img src="/custom/ad"><img src="/custom/freed"><img src="/picture">'),
  '/links': () =>
    page(`<p><a id="tracked" href="/landing?gclid=1&q=caf%E9&fbclid=2#top">Link</a>
      <form method="post" action="/posted?gclid=1"><button id="send" name="a" value="b">Send</button></form>
      <p><button id="ad" onclick="open('http://popads.net/popup', '', 'width=400')">Ad</button>
      <p><button id="fine" onclick="open('http://fine.example/popup', '', 'width=400')">Fine</button>`),
}

/** The whole web: the sites under `.localhost`, and as the browser's proxy all others. */
export async function openWeb() {
  /** Each request as "host/path?query", with its body after a blank. */
  const heard: string[] = []
  const server = createServer(async (request, response) => {
    const { hostname, pathname, search } = new URL(request.url ?? '', `http://${request.headers.host}`)
    const body = (await request.toArray()).join('')
    if (!ASKED_ANY_TIME.includes(pathname)) heard.push(`${hostname}${pathname}${search} ${body}`.trim())
    const [type, text] = pathname.endsWith('.js')
      ? ['text/javascript', WORKER]
      : /^\/(picture|custom)/.test(pathname)
        ? ['image/svg+xml', PICTURE]
        : pathname === '/script'
          ? ['text/javascript', '']
          : ['text/html', (PAGES[pathname] ?? (() => page('')))(port)]
    response.writeHead(200, {
      'Content-Type': type,
      'Cache-Control': search === '?cached' ? 'max-age=3600' : 'no-store',
      'Access-Control-Allow-Origin': request.headers.origin ?? '*',
      'Access-Control-Allow-Credentials': 'true',
      'Access-Control-Allow-Headers': 'x-own',
    })
    response.end(text)
  })
  const { port, close } = await listen(server)
  return {
    heard,
    port,
    close,
  }
}
