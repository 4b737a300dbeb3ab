import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { text } from 'node:stream/consumers'
import { listen } from './listen.ts'

export interface Quillpost {
  /** For `CORVELLA_QUILLPOST_URL`. Its host has a parent domain that takes cookies. */
  address: string
  /** What the inbox shows as the account; nothing without it. */
  account: string | undefined
  /** Every request as "host/path", with its cookies. */
  requests: { place: string; cookies: string }[]
  close(): void
}

export const PASSWORD = 'letmein'
const DOMAIN = 'quillpost.localhost'

/** Stands in for the mail service. Under any other host name it is a foreign site. */
export async function openQuillpost(): Promise<Quillpost> {
  const server = createServer(answer)
  const { port, close } = await listen(server)
  const foreign = `http://foreign.localhost:${port}`
  const service: Quillpost = {
    address: `http://mail.${DOMAIN}:${port}`,
    account: '\n  Ada.Lovelace@Quillpost.Example ',
    requests: [],
    close,
  }

  const login = `<h1>Quillpost</h1><p class="account-email">decoy@quillpost.example</p>
    <form method="post" action="/login"><input name="password" type="password" autofocus><button>Sign in</button></form>
    <a id="link" href="${foreign}/link">Link</a> <a id="redirect" href="/away">Redirect</a>
    <a id="blank" href="${foreign}/blank" target="_blank">New window</a>
    <button id="popup" onclick="open('${foreign}/popup', '', 'width=300,height=300')">Pop-up</button>
    <iframe src="${foreign}/frame" hidden></iframe>`

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { url = '', method, headers } = request
    const cookies = headers.cookie ?? ''
    service.requests.push({ place: `${headers.host?.split(':')[0]}${url}`, cookies })
    const redirect = (location: string) => void response.writeHead(303, { location }).end()
    const page = (body: string) =>
      void response
        .writeHead(200, { 'content-type': 'text/html' })
        .end(`<!doctype html><title>Mail</title>${body}`)
    const isSignedIn = cookies.includes('session=')

    if (url === '/away') return redirect(`${foreign}/redirect`)
    if (url === '/login' && method === 'POST' && (await text(request)) === `password=${PASSWORD}`) {
      response.setHeader('set-cookie', [
        'session=1; HttpOnly; Max-Age=3600',
        `shared=1; Domain=${DOMAIN}; Max-Age=3600`,
      ])
      return redirect('/inbox')
    }
    if (url === '/login') return isSignedIn ? redirect('/inbox') : page(login)
    if (url !== '/inbox') return page('')
    if (!isSignedIn) return redirect('/login')
    page(service.account === undefined ? '' : `<b class="name account-email">${service.account}</b>`)
  }

  return service
}
