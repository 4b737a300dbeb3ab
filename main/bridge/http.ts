import { randomBytes, timingSafeEqual } from 'node:crypto'
import type { IncomingMessage, OutgoingHttpHeaders, ServerResponse } from 'node:http'

export const makeToken = (): string => randomBytes(24).toString('hex')

export const bearer = (token: string): string => `Bearer ${token}`

/** How long the comparison takes tells nothing about the token. */
export function isBearerOf(authorization: unknown, token: string): boolean {
  if (typeof authorization !== 'string' || token === '') return false
  const given = Buffer.from(authorization)
  const wanted = Buffer.from(bearer(token))
  return given.length === wanted.length && timingSafeEqual(given, wanted)
}

/** Gives the body's JSON, or `blank` for an empty one. One of more than `limit` characters loses its connection. */
export async function readBody(request: IncomingMessage, limit: number, blank?: object): Promise<unknown> {
  let text = ''
  for await (const piece of request.setEncoding('utf8')) {
    text += piece
    if (text.length <= limit) continue
    request.socket.destroy()
    throw new Error('too large')
  }
  return text === '' && blank ? blank : JSON.parse(text)
}

export function answerEmpty(response: ServerResponse, status: number, headers?: OutgoingHttpHeaders): void {
  response.writeHead(status, headers).end()
}

export function answerJSON(response: ServerResponse, status: number, body: unknown): void {
  response
    .writeHead(status, { 'Content-Type': 'application/json', 'Cache-Control': 'no-store' })
    .end(JSON.stringify(body))
}
