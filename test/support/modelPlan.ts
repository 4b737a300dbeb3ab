import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { text } from 'node:stream/consumers'
import { listen } from './listen.ts'

/** What a stand-in for a model says in one turn. */
export interface Turn {
  thinking?: string
  text?: string
  /** An input that is a text is sent as it stands, broken or not. */
  calls?: [name: string, input?: object | string][]
  /** The turn's stream stays open after its text, until the client goes. */
  hangs?: boolean
  /** Claude's `stop_reason`, where it is not the natural one. */
  stop?: string
  /** Answers in the model's place. */
  raw?(response: ServerResponse): void
}

/** The turns to come, in order. A function gets the latest result of a tool. */
export type Plan = (Turn | ((result: string) => Turn))[]

export function nextTurn(plan: Plan, result: string): Turn {
  const turn = plan.shift() ?? { text: 'Nothing was planned.' }
  return typeof turn === 'function' ? turn(result) : turn
}

/** The number that a snapshot gives to the element whose line holds a text. */
export function idOf(snapshot: string, part: string): number {
  const line = snapshot.split('\n').find(each => /^\[\d+\]/.test(each) && each.includes(part))
  if (!line) throw new Error(`No element with ${part} in:\n${snapshot}`)
  return Number.parseInt(line.slice(1), 10)
}

export const pieces = (whole = '', size = 5): string[] => whole.match(new RegExp(`.{1,${size}}`, 'gsu')) ?? []

export function answerJSON(response: ServerResponse, status: number, body: unknown): void {
  // The header spares the official client's retries.
  response.writeHead(status, { 'Content-Type': 'application/json', 'x-should-retry': 'false' })
  response.end(JSON.stringify(body))
}

export interface LocalServer {
  /** "http://127.0.0.1:PORT" */
  address: string
  close(): void
}

/** A server on loopback whose handler gets each request with its whole body. */
export async function serve(
  handle: (request: IncomingMessage, body: string, response: ServerResponse) => unknown,
  atPort = 0,
): Promise<LocalServer> {
  const server = createServer(async (request, response) => {
    try {
      await handle(request, await text(request), response)
    } catch (error) {
      console.error(error)
      response.destroy()
    }
  })
  const { port, close } = await listen(server, atPort)
  return {
    address: `http://127.0.0.1:${port}`,
    close,
  }
}
