import { get } from 'node:http'
import { connect } from 'node:net'
import { StringDecoder } from 'node:string_decoder'
import { cleanWords } from '../../ext/cleanText.ts'
import type { DevServer } from '../../messages/tools.ts'

const CONNECT_LIMIT = 250
const SILENCE_LIMIT = 1500
/** For a port that keeps sending and never comes to an end. */
const WHOLE_LIMIT = 3000
const MAX_BODY = 65_536
const NO_ANSWER = 'no HTTP answer within 1.5 s'
const NAMED: Readonly<Record<string, string>> = {
  amp: '&',
  lt: '<',
  gt: '>',
  quot: '"',
  apos: "'",
  nbsp: ' ',
}

export type Loopback = '127.0.0.1' | '::1'
type Answer = Omit<DevServer, 'port' | 'host' | 'url'>

export const inAddress = (host: Loopback) => (host === '::1' ? '[::1]' : host)

function decodeEntities(text: string): string {
  return text.replace(
    /&(?:#x([\da-f]+)|#(\d+)|(amp|lt|gt|quot|apos|nbsp));/gi,
    (whole, hex, decimal, name) => {
      if (name) return NAMED[name.toLowerCase()]!
      const code = hex ? Number.parseInt(hex, 16) : Number(decimal)
      return code > 0x10ffff ? whole : String.fromCodePoint(code)
    },
  )
}

function titleOf(html: string): string {
  const [, title = ''] = /<title(?:\s[^<>]*)?>(.*?)<\/title>/is.exec(html) ?? []
  return cleanWords(decodeEntities(title), 200)
}

export function tcpOpen(host: Loopback, port: number): Promise<boolean> {
  const socket = connect({ host, port, timeout: CONNECT_LIMIT })
  return new Promise<boolean>(resolve => {
    socket.on('connect', () => resolve(true))
    socket.on('error', () => resolve(false)).on('timeout', () => resolve(false))
  }).finally(() => socket.destroy())
}

/** Asks for "/" and reads no further than its title. It always answers, with whatever has arrived. */
export function httpProbe(host: Loopback, port: number): Promise<Answer> {
  const started = Date.now()
  const headers = {
    Host: `${inAddress(host)}:${port}`,
    Accept: 'text/html',
    'User-Agent': 'Corvella dev-server check',
  }
  const request = get({ host, port, headers, agent: false, timeout: SILENCE_LIMIT })
  let timer: NodeJS.Timeout

  return new Promise<Answer>(resolve => {
    let head: Answer | undefined
    let body = ''
    let length = 0
    const end = (error = NO_ANSWER) =>
      resolve(head ? { ...head, title: titleOf(body) } : { status: 0, error, ms: Date.now() - started })
    timer = setTimeout(end, WHOLE_LIMIT)
    request.on('timeout', end).on('close', end)
    request.on('error', (error: NodeJS.ErrnoException) => end((error.code ?? error.message).slice(0, 80)))
    request.on('response', response => {
      const { server, 'x-powered-by': poweredBy, location = '' } = response.headers
      head = {
        status: response.statusCode ?? 0,
        server: [server, poweredBy].filter(Boolean).join(', ').slice(0, 120),
        redirect: location.slice(0, 500),
        ms: Date.now() - started,
      }
      const decoder = new StringDecoder()
      response.on('error', () => end()).on('end', end)
      response.on('data', (piece: Buffer) => {
        body += decoder.write(piece)
        length += piece.length
        if (length >= MAX_BODY || /<\/title>/i.test(body)) end()
      })
    })
  }).finally(() => {
    clearTimeout(timer)
    request.destroy()
  })
}
