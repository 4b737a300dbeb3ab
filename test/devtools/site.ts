import { createServer } from 'node:http'
import { WebSocketServer } from 'ws'
import { listen } from '../support/listen.ts'

export const SECRET = 'hunter2'

const DESCRIPTION = 'A page on which the audit has nothing at all to complain of.'
const PICTURE = '<svg xmlns="http://www.w3.org/2000/svg" width="800" height="80"/>'

const pages = (port: number): Record<string, string> => ({
  '/busy': `<link rel=icon href="data:,"><img src="/kept.svg"><iframe src="http://other.localhost:${port}/frame"></iframe><script>
    new Worker('/worker.js')
    new WebSocket('ws://127.0.0.1:${port}/socket').onopen = ({ target }) => target.close()
    const ask = (...args) => fetch(...args).then(answer => answer.text(), () => {})
    ask('/missing;jsessionid=${SECRET}'); ask('http://127.0.0.1:2/refused')
    ask('/order?a[b]=1&token=${SECRET}', { method: 'POST' })
  </script>`,
  '/faulty': `<title></title><h2>Two</h2><h4 id=skip>Four</h4><img id=plain src="/kept.svg?sig=${SECRET}" width=100>
    <a id=empty href="/reset?token=${SECRET}"></a><button id=blank></button><input name=q><input placeholder=Find>
    <p id=pale style="color:#777">Pale</p><p style="color:white;background:oklch(0.2 0 0)">Not judged</p>
    <script>fetch('/missing').then(answer => answer.text()); throw Error('at http://[::1]/?a[0]=1&code=${SECRET}')</script>`,
  '/clean': `<html lang=en><title>Clean</title><link rel=icon href="data:,"><meta name=description content="${DESCRIPTION}">
    <link rel=canonical href="http://127.0.0.1:${port}/clean"><meta name=twitter:card><meta name=viewport content="width=device-width">
    <meta property=og:title content=a><meta property=og:description content=a><meta property=og:image content=a>
    <h1>Clean</h1><button style="position:absolute;left:340px;top:780px;width:24px;height:16px;padding:0;font-size:8px"
      onclick="document.title = 'Pressed ' + ++this.value">go</button>`,
  '/booking': `<form method=post action=/paid><input name=children aria-label=Children><button id=pay>Pay</button>
    <input name=adults></form><a href="//ann:${SECRET}@a.example/"></a>`,
  '/paid': '<title>Paid</title><iframe src=/frame></iframe>',
  '/away': `<title>Away</title><meta name=viewport content="width=device-width"><img src=/kept.svg alt="" width=100>
    <a id=link href="http://other.localhost:${port}/clean">To another site</a>`,
  '/noisy':
    '<script>setInterval(() => { for (let at = 0; at < 200; at++) console.error("again", at) })</script>',
  '/frame': 'A frame',
  '/order': '',
  '/worker.js': '',
})

/** A site with one request and one fault of every kind. It notes what it is asked for. */
export async function openDevSite() {
  const asked: string[] = []
  const server = createServer(({ url = '', method }, response) => {
    asked.push(`${method} ${url}`)
    const [path = ''] = url.split('?')
    const next = { '/first': '/second', '/second': '/busy' }[path]
    const page = pages(port)[path]
    if (next) response.writeHead(302, { Location: next }).end()
    else if (path === '/kept.svg')
      response
        .writeHead(200, { 'Content-Type': 'image/svg+xml', 'Cache-Control': 'max-age=600' })
        .end(PICTURE)
    else if (page === undefined) response.writeHead(404).end('No such page')
    else if (path.endsWith('.js')) response.writeHead(200, { 'Content-Type': 'text/javascript' }).end(page)
    else response.writeHead(200, { 'Content-Type': 'text/html' }).end(`<!doctype html>${page}`)
  })
  new WebSocketServer({ server })
  const { port, close } = await listen(server)
  return {
    address: `http://127.0.0.1:${port}`,
    asked,
    close,
  }
}
