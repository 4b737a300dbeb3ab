import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { Json } from '../../messages/define.ts'
import { listen } from './listen.ts'

/** A page's markup, or whoever answers in its place. */
export type Route = string | ((response: ServerResponse, request: IncomingMessage) => unknown)

export interface ProxiedWeb {
  /** With these the browser finds every http host here. */
  settings: Record<string, Json>
  /** "host/path" of every request so far. */
  heard: string[]
  /** The same routes on this computer, as "127.0.0.1/path". */
  address: string
  close(): void
}

/** Stands in for sites of any name. Routes are named "host/path", without the query. */
export async function openProxiedWeb(routes: Readonly<Record<string, Route>>): Promise<ProxiedWeb> {
  const heard: string[] = []
  const server = createServer((request, response) => {
    const { hostname, pathname } = new URL(request.url ?? '', `http://${request.headers.host}`)
    heard.push(hostname + pathname)
    const route = routes[hostname + pathname]
    if (typeof route === 'function') route(response, request)
    else
      response.writeHead(route === undefined ? 404 : 200, HTML).end(`<!doctype html>${route ?? 'Not found'}`)
  })
  const { port, close } = await listen(server)
  const host = `127.0.0.1:${port}`
  return {
    settings: { proxy: { type: 1, proxyRules: host } },
    heard,
    address: `http://${host}`,
    close,
  }
}

export const HTML = { 'Content-Type': 'text/html; charset=utf-8' }

export const redirect =
  (Location: string): Route =>
  response =>
    response.writeHead(302, { Location }).end()

/** A cookie that no other site's request carries. */
export const logIn: Route = response =>
  response
    .writeHead(200, { ...HTML, 'Set-Cookie': 'user=ada; SameSite=Strict; Path=/' })
    .end('<title>In</title>')

export const behindLogin =
  (answer: Exclude<Route, string>): Route =>
  (response, request) =>
    request.headers.cookie === 'user=ada'
      ? answer(response, request)
      : response.writeHead(403, HTML).end('Log in')
