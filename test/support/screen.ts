import { mkdirSync } from 'node:fs'
import { dirname } from 'node:path'
import x11, { type Client } from 'x11'
import { within } from './wait.ts'

declare module 'x11' {
  interface Client {
    GetGeometry(window: number, callback: (error: Error | null, size: Size) => void): void
    GetImage(
      format: number,
      window: number,
      x: number,
      y: number,
      width: number,
      height: number,
      planes: number,
      callback: (error: Error | null, image: { data: Buffer }) => void,
    ): void
  }
}

interface Size {
  width: number
  height: number
}

/** What the display shows: blue, green, red and a spare byte for each pixel. */
export interface Screen extends Size {
  data: Buffer
}

const WHOLE_PIXELS = 2
const ALL_PLANES = 0xffffffff

/** The answer to one request to the display. */
export function askDisplay<Value>(
  request: (callback: (error: Error | null, value: Value) => void) => void,
): Promise<Value> {
  const answer = new Promise<Value>((resolve, reject) => {
    request((error, value) => (error ? reject(error) : resolve(value)))
  })
  return within('an answer of the display', answer)
}

export async function connectToDisplay(): Promise<{ client: Client; root: number }> {
  const { client, screen } = await askDisplay(x11.createClient)
  return { client, root: screen[0]!.root }
}

export async function readScreen(): Promise<Screen> {
  const { client, root } = await connectToDisplay()
  try {
    const { width, height } = await askDisplay<Size>(done => client.GetGeometry(root, done))
    const { data } = await askDisplay<{ data: Buffer }>(done =>
      client.GetImage(WHOLE_PIXELS, root, 0, 0, width, height, ALL_PLANES, done),
    )
    return { width, height, data }
  } finally {
    client.close(() => {})
  }
}

export async function saveScreen({ width, height, data }: Screen, path: string): Promise<void> {
  const { default: sharp } = await import('sharp')
  mkdirSync(dirname(path), { recursive: true })
  const pixels = Buffer.alloc(width * height * 3)
  for (let from = 0, to = 0; to < pixels.length; from += 4, to += 3) {
    pixels[to] = data[from + 2]!
    pixels[to + 1] = data[from + 1]!
    pixels[to + 2] = data[from]!
  }
  await sharp(pixels, { raw: { width, height, channels: 3 } })
    .png()
    .toFile(path)
}

/** Saves the whole display as a PNG file. */
export const screenshot = async (path: string): Promise<void> => saveScreen(await readScreen(), path)
