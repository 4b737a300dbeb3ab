import type { IncomingMessage, ServerResponse } from 'node:http'
import { text } from 'node:stream/consumers'
import { HTML, openProxiedWeb, type ProxiedWeb, type Route } from '../support/proxiedWeb.ts'
import { makePDF } from '../viewers/makePDF.ts'

export const PASSWORD = 'wicker-lantern-88'
export const EXPORT = 'number,title\n1,Glaze\n'

/** Filter lists name this host. */
export const ADS = 'ib.adnxs.com'

export interface Board extends Pick<ProxiedWeb, 'heard' | 'settings' | 'close'> {
  /** "http://kiln.localhost:PORT" */
  address: string
  /** What was filed, as "kind: title". */
  tickets: string[]
}

const STYLE = `<style>body { font: 16px sans-serif; max-width: 640px; margin: 40px auto }
  nav a { margin-right: 16px } label, button { display: block; margin: 12px 0 }</style>`
const NAV = `<nav><a href="/">Board</a><a href="/guide">Guide</a><a href="/manual.pdf">Manual</a>
  <a href="/tickets.csv" download>Export</a><a href="/leave">Sign out</a></nav>`

const LOGIN = `<title>Sign in</title>${STYLE}<h1>Kiln</h1><form method="post" action="/session">
  <label>Name <input name="username" autocomplete="username"></label>
  <label>Password <input name="password" type="password" autocomplete="current-password"></label>
  <button>Sign in</button></form>`

const SENTENCE =
  'Open the lower damper before the first log, wait until the cone bends, and write the hour into the book, as the next ' +
  'person at the kiln will want to know how long the chamber has held its heat. '
const GUIDE = `<title>How to fire the kiln</title>${STYLE}${NAV}
  <article><h1>How to fire the kiln</h1>${`<p>${SENTENCE.repeat(2)}</p>`.repeat(9)}</article>`

const ICON = `<svg xmlns="http://www.w3.org/2000/svg" width="128" height="128">
  <rect width="128" height="128" rx="24" fill="#b3401f"/>
  <path d="M64 24c24 30 30 42 30 54a30 30 0 0 1-60 0c0-12 6-24 30-54z" fill="#ffd28a"/></svg>`
const MANIFEST = JSON.stringify({
  name: 'Kiln',
  start_url: '/?app',
  theme_color: '#b3401f',
  icons: [{ src: '/icon.svg', sizes: 'any', type: 'image/svg+xml' }],
})

const boardPage = (tickets: string[]) => `<!doctype html><title>Kiln</title>${STYLE}
  <link rel="manifest" href="/manifest.json"><link rel="icon" href="/icon.svg">
  <script src="http://${ADS}/ad.js"></script>${NAV}<h1>Kiln</h1>
  <form method="post" action="/tickets"><label>Title <input name="title"></label>
    <label>Kind <select name="kind"><option>Wish<option>Fault</select></label><button>File ticket</button></form>
  <ol>${tickets.map(each => `<li>${each}`).join('')}</ol>`

const send =
  (type: string, body: string | Buffer, headers = {}): Route =>
  response =>
    response.writeHead(200, { 'Content-Type': type, ...headers }).end(body)

const goTo = (response: ServerResponse, Location: string, headers = {}) =>
  response.writeHead(303, { ...headers, Location }).end()

const formOf = async (request: IncomingMessage) => new URLSearchParams(await text(request))

/** A small tracker for the faults of a kiln: behind a login, with a guide, a manual, a list to download, and an ad. */
export async function openBoard(): Promise<Board> {
  const tickets: string[] = []
  const routes: Record<string, Route> = {
    '/': (response, { headers }) =>
      headers.cookie === 'member=ada'
        ? response.writeHead(200, HTML).end(boardPage(tickets))
        : goTo(response, '/login'),
    '/login': LOGIN,
    async '/session'(response, request) {
      const isRight = (await formOf(request)).get('password') === PASSWORD
      goTo(response, '/', isRight && { 'Set-Cookie': 'member=ada; HttpOnly; Max-Age=86400' })
    },
    '/leave': response => goTo(response, '/login', { 'Set-Cookie': 'member=; Max-Age=0' }),
    async '/tickets'(response, request) {
      const form = await formOf(request)
      tickets.push(`${form.get('kind')}: ${form.get('title')}`)
      goTo(response, '/')
    },
    '/guide': GUIDE,
    '/manual.pdf': send('application/pdf', await makePDF({ pages: 3, title: 'Kiln manual' })),
    '/tickets.csv': send('text/csv', EXPORT, { 'Content-Disposition': 'attachment' }),
    '/manifest.json': send('application/manifest+json', MANIFEST),
    '/icon.svg': send('image/svg+xml', ICON),
  }
  const ofSite = Object.entries(routes).map(([path, route]) => [`kiln.localhost${path}`, route])
  const web = await openProxiedWeb({
    ...Object.fromEntries(ofSite),
    [`${ADS}/ad.js`]: send('text/javascript', `document.title = 'Buy!'`),
  })
  return { ...web, address: web.address.replace('127.0.0.1', 'kiln.localhost'), tickets }
}
