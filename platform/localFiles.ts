import { createReadStream } from 'node:fs'
import { readFile, stat } from 'node:fs/promises'
import { buffer } from 'node:stream/consumers'
import { fileURLToPath } from 'node:url'
import { contentType } from './files.ts'
import { toSinglePage } from './pages/snapshot.ts'
import type { PageRequest, Verdict } from './requests.ts'

/**
 * Files of this computer are `file:` addresses for everything above the layer. The engine shows none in a tab, so
 * they come from a reserved host of their own.
 */
const ENGINE_ORIGIN = 'https://file.zuli.invalid'
const FILE = 'file://'

export const LOCAL_ADDRESSES = `${ENGINE_ORIGIN}/*`

export const isLocalAddress = (url: string): boolean => url.startsWith(`${ENGINE_ORIGIN}/`)

export const toLocalAddress = (url: string): string =>
  url.startsWith(`${FILE}/`) ? ENGINE_ORIGIN + url.slice(FILE.length) : url

export const fromLocalAddress = (url: string): string => FILE + url.slice(ENGINE_ORIGIN.length)

/**
 * Each page is an origin of its own, as local pages are in every browser: one that was sent by mail must not read
 * the files beside it.
 */
const ALONE =
  'sandbox allow-downloads allow-forms allow-modals allow-popups allow-popups-to-escape-sandbox allow-scripts'

/** An answer travels to the engine in one message, and the engine ends with one that is too long. */
const MAX_WHOLE = 64 * 2 ** 20
/** Films and sounds are asked for in pieces. */
const MAX_PIECE = 4 * 2 ** 20

/** The first and last byte to answer a request for a range with. */
function pieceOf(range: string | undefined, size: number): [first: number, last: number] | undefined {
  const [, first, last] = /^bytes=(\d+)-(\d*)$/.exec(range ?? '') ?? []
  if (!first) return undefined
  const end = Math.min(last ? Number(last) : size, size - 1, Number(first) + MAX_PIECE - 1)
  return Number(first) <= end ? [Number(first), end] : undefined
}

function headersFor(type: string): Record<string, string> {
  return {
    'Accept-Ranges': 'bytes',
    'Cache-Control': 'no-store',
    // A page names its encoding by itself.
    'Content-Type': type.startsWith('text/html') ? 'text/html' : type,
    ...(/html|svg|xml/.test(type) && { 'Content-Security-Policy': ALONE }),
  }
}

async function read(file: string, range: string | undefined): Promise<Verdict> {
  const found = await stat(file)
  // A device or a pipe may never end.
  if (!found.isFile()) return { action: 'missing' }
  const { size } = found
  const type = contentType(file)
  const headers = headersFor(type)
  const readPart = (start: number, end: number) => buffer(createReadStream(file, { start, end }))
  const piece = pieceOf(range, size)
  if (piece) {
    const body = await readPart(...piece)
    const rangeHeader = { 'Content-Range': `bytes ${piece.join('-')}/${size}` }
    return { action: 'answer', status: 206, headers: { ...headers, ...rangeHeader }, body }
  }
  // The engine looks at the beginning of a film that is a tab's page, and then asks for it again in pieces.
  const isPlayed = /^(audio|video)\//.test(type)
  if (size > MAX_WHOLE) {
    if (!isPlayed) return { action: 'block' }
    return { action: 'answer', status: 200, headers, body: await readPart(0, MAX_PIECE - 1) }
  }
  const body = await readFile(file)
  if (!/\.mht(ml)?$/i.test(file)) return { action: 'answer', status: 200, headers, body }
  // The engine shows archives of pages only from the disk itself.
  const page = Buffer.from(toSinglePage(body.toString()))
  return { action: 'answer', status: 200, headers: headersFor('text/html'), body: page }
}

export async function serveLocalFile({ url, type, headers }: PageRequest): Promise<Verdict> {
  try {
    const verdict = await read(fileURLToPath(fromLocalAddress(url).replace(/[?#].*$/, '')), headers.Range)
    const isPage =
      type === 'Document' && verdict.action === 'answer' && 'Content-Security-Policy' in verdict.headers
    return isPage ? { ...verdict, isLocal: true } : verdict
  } catch {
    return { action: 'missing' }
  }
}
