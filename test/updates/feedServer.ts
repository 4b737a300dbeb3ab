import { createServer, type IncomingHttpHeaders } from 'node:http'
import { listen } from '../support/listen.ts'

export const INSTALLER = 'an installer'

interface Answer {
  status?: number
  headers?: Record<string, string>
  /** Without one the server stays silent. */
  body?: string
}

/** A stand-in for a download site: the feed, an installer, and a page that sets a cookie. */
export async function openFeedServer(first: Answer) {
  const feed = { answer: first, asked: [] as { url: URL; headers: IncomingHttpHeaders }[] }
  const server = createServer(({ url: path, headers }, response) => {
    const url = new URL(path!, 'http://127.0.0.1')
    feed.asked.push({ url, headers })
    if (url.pathname === '/api/v1/updates/latest') {
      const { status = 200, headers, body } = feed.answer
      if (body !== undefined)
        response.writeHead(status, { 'Cache-Control': 'max-age=3600', ...headers }).end(body)
    } else if (url.pathname === '/moved')
      response.writeHead(302, { Location: url.searchParams.get('to')! }).end()
    else if (url.pathname === '/setup.deb') response.end(INSTALLER)
    else
      response
        .writeHead(200, { 'Content-Type': 'text/html', 'Set-Cookie': 'a=1' })
        .end('<title>Notes</title>')
  })
  const { port, close } = await listen(server)
  return Object.assign(feed, {
    address: `http://127.0.0.1:${port}`,
    /** The same server under a name that counts as another computer's. */
    unsafeAddress: `http://[::ffff:127.0.0.1]:${port}`,
    close,
  })
}
