import { randomBytes } from 'node:crypto'
import { request } from 'node:http'
import type { Socket } from 'node:net'

export interface WebSocketLine {
  send(text: string): void
  close(): void
}

const TEXT_AND_LAST = 0x81
const MASKED = 0x80

/** A frame as a client sends it. */
function encode(text: string): Buffer {
  const payload = Buffer.from(text)
  const head = payload.length < 126 ? Buffer.alloc(2) : Buffer.alloc(payload.length < 65536 ? 4 : 10)
  head[0] = TEXT_AND_LAST
  head[1] = MASKED | (head.length === 2 ? payload.length : head.length === 4 ? 126 : 127)
  if (head.length === 4) head.writeUInt16BE(payload.length, 2)
  if (head.length === 10) head.writeBigUInt64BE(BigInt(payload.length), 2)
  const mask = randomBytes(4)
  return Buffer.concat([head, mask, payload.map((byte, index) => byte ^ mask[index % 4]!)])
}

/** Takes the first whole frame from what has arrived. */
function decode(data: Buffer): { payload: Buffer; rest: Buffer } | undefined {
  const short = (data[1] ?? 0) & 0x7f
  const start = short < 126 ? 2 : short === 126 ? 4 : 10
  if (data.length < start) return undefined
  const length = short < 126 ? short : short === 126 ? data.readUInt16BE(2) : Number(data.readBigUInt64BE(2))
  const end = start + length
  return data.length < end ? undefined : { payload: data.subarray(start, end), rest: data.subarray(end) }
}

/** Speaks with the engine's developer port, which sends every message in one frame. Node.js 20 has no client yet. */
export function openWebSocket(address: string, receive: (text: string) => void): Promise<WebSocketLine> {
  const headers = {
    Connection: 'Upgrade',
    Upgrade: 'websocket',
    'Sec-WebSocket-Version': 13,
    'Sec-WebSocket-Key': randomBytes(16).toString('base64'),
  }
  return new Promise((resolve, reject) => {
    const upgrade = request(address.replace('ws:', 'http:'), { headers })
    upgrade.once('error', reject)
    upgrade.once('upgrade', (_response, socket: Socket, first) => {
      let arrived: Buffer = first
      const read = (data: Buffer) => {
        arrived = Buffer.concat([arrived, data])
        for (let frame = decode(arrived); frame; frame = decode(arrived)) {
          arrived = frame.rest
          receive(frame.payload.toString())
        }
      }
      socket.on('data', read)
      socket.on('error', () => {})
      resolve({ send: text => socket.write(encode(text)), close: () => socket.destroy() })
    })
    upgrade.end()
  })
}
