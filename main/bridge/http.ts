import type { IncomingMessage, OutgoingHttpHeaders, ServerResponse } from 'node:http'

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
