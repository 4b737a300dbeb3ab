import { createHash } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { readFile, stat } from 'node:fs/promises'
import { buffer } from 'node:stream/consumers'
import { fileURLToPath } from 'node:url'
import { contentType } from './files.ts'
import type { PageRequest, Verdict } from './requests.ts'
import { LOCAL_PAGES } from './shared/origin.ts'
import { toSinglePage } from './snapshot.ts'

/**
 * Files of this computer are `file:` addresses for everything above the layer. The engine shows none in a tab, so they
 * come from reserved hosts. Each page is alone on one: it can keep data there, but one that was sent by mail must not
 * read the files beside it. Those come from a host of their own, from which a page can show and run them.
 *
 * The pages are not https, or they could load nothing over http; the engine is told to trust them all the same.
 */
const FILE = 'file://'
const BESIDE = 'https://file.zuli.invalid'
const PAGE = new RegExp(`^http://[\\da-f]+\\.${LOCAL_PAGES}/`)

export const LOCAL_ADDRESSES = [`${BESIDE}/*`, `http://*.${LOCAL_PAGES}/*`]

export const isLocalAddress = (url: string): boolean => url.startsWith(`${BESIDE}/`) || PAGE.test(url)

/** The path must be as the engine writes it. */
const pageOrigin = (path: string) =>
  `http://${createHash('sha256').update(path).digest('hex').slice(0, 40)}.${LOCAL_PAGES}`

export function toLocalAddress(url: string): string {
  if (!url.startsWith(`${FILE}/`)) return url
  const address = BESIDE + url.slice(FILE.length)
  return pageOrigin(new URL(address).pathname) + address.slice(BESIDE.length)
}

export const fromLocalAddress = (url: string): string => FILE + url.replace(/^https?:\/\/[^/]+/, '')

/** No server is to learn of the host. */
const AS_PAGE = { 'Referrer-Policy': 'no-referrer' }
/** Were the engine to show such a file after all, it would be alone too. */
const AS_PART = { 'Content-Security-Policy': 'sandbox' }
/** The engine wants leave for a font from elsewhere, and hands none to scripts. */
const AS_FONT = { 'Access-Control-Allow-Origin': '*' }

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

/** Of what is called a text the engine looks at the first bytes: sources are shown, and all else is a download. */
function typeOf(file: string): string {
  const type = contentType(file)
  return type === 'application/octet-stream' ? 'text/plain; charset=utf-8' : type
}

function headersFor(type: string): Record<string, string> {
  return {
    'Accept-Ranges': 'bytes',
    'Cache-Control': 'no-store',
    // A page names its encoding by itself.
    'Content-Type': type.startsWith('text/html') ? 'text/html' : type,
  }
}

const answer = (status: number, headers: Record<string, string>, body = Buffer.alloc(0)): Verdict => ({
  action: 'answer',
  status,
  headers,
  body,
})

async function read(file: string, range: string | undefined): Promise<Verdict> {
  const found = await stat(file)
  // A device or a pipe may never end.
  if (!found.isFile()) return { action: 'missing' }
  const { size } = found
  const type = typeOf(file)
  const headers = headersFor(type)
  const readPart = (start: number, end: number) => buffer(createReadStream(file, { start, end }))
  const piece = pieceOf(range, size)
  if (piece) {
    const body = await readPart(...piece)
    const rangeHeader = { 'Content-Range': `bytes ${piece.join('-')}/${size}` }
    return answer(206, { ...headers, ...rangeHeader }, body)
  }
  // The engine looks at the beginning of a film that is a tab's page, and then asks for it again in pieces.
  const isPlayed = /^(audio|video)\//.test(type)
  if (size > MAX_WHOLE) {
    if (!isPlayed) return { action: 'block' }
    return answer(200, headers, await readPart(0, MAX_PIECE - 1))
  }
  const body = await readFile(file)
  if (!/\.mht(ml)?$/i.test(file)) return answer(200, headers, body)
  // The engine shows archives of pages only from the disk itself.
  return answer(200, headersFor('text/html'), Buffer.from(toSinglePage(body.toString())))
}

export async function serveLocalFile({ url, type, headers }: PageRequest): Promise<Verdict> {
  const { origin, pathname, search } = new URL(url)
  const isDocument = type === 'Document'
  const place = isDocument ? pageOrigin(pathname) : BESIDE
  // In the open, as the engine lets no page read what comes from elsewhere.
  if (origin !== place) return answer(307, { Location: place + pathname + search })
  try {
    const verdict = await read(fileURLToPath(FILE + pathname), headers.Range)
    if (verdict.action !== 'answer') return verdict
    const more = isDocument ? AS_PAGE : type === 'Font' ? AS_FONT : AS_PART
    const isLocal = isDocument && /html|svg|xml/.test(verdict.headers['Content-Type'] ?? '')
    return { ...verdict, headers: { ...verdict.headers, ...more }, isLocal }
  } catch {
    return { action: 'missing' }
  }
}
