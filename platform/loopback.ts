import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Answer } from './requests.ts'

/** Headers that may repeat come as a list of names, each followed by its value. */
type Offer = Omit<Answer, 'headers'> & { headers: Answer['headers'] | string[] }

/** The engine comes for an answer at once, or never. */
const PICK_UP_LIMIT = 30_000

const waiting = new Map<string | undefined, Offer>()
let listening: Promise<string> | undefined

async function listen(): Promise<string> {
  const server = createServer(({ url }, response) => {
    const answer = waiting.get(url)
    waiting.delete(url)
    if (answer) response.writeHead(answer.status, answer.headers).end(answer.body)
    else response.writeHead(404).end()
  })
  server.on('connection', socket => socket.unref())
  await once(server.listen(0, '127.0.0.1').unref(), 'listening')
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
}

/**
 * Gives an address on this computer that has the answer, once, and that nobody can guess. The engine lets a page call
 * this computer's servers only if it came from one, and takes an answer that we hand it for one from the web.
 */
export async function offerOnLoopback(answer: Offer): Promise<string> {
  listening ??= listen()
  const origin = await listening
  const path = `/${randomUUID()}`
  waiting.set(path, answer)
  setTimeout(() => waiting.delete(path), PICK_UP_LIMIT).unref()
  return origin + path
}
