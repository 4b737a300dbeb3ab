import {
  documentOfViewer,
  isOuterLink,
  PDF_VIEWER,
  PLAIN_PICTURE,
  READER,
} from '../../ext/viewers/addresses.ts'
import type { DocumentPart } from '../../messages/viewers.ts'
import { swallow } from '../../platform/debug.ts'
import { platform } from '../../platform/index.ts'
import type { FrameSender, PageView } from '../../platform/pages/pageView.ts'
import type { PageRequest, Verdict } from '../../platform/requests.ts'
import { handle } from '../../platform/router.ts'
import type { LoadOptions } from '../../platform/services/resourceLoader.ts'
import { getView } from '../tabs/viewManager.ts'
import { requestResource } from '../util/resources.ts'
import { isThisComputer } from '../util/serviceAddress.ts'

/** A viewer holds its whole document in memory, and a server need never end. In characters of Base64. */
const MAX_LENGTH = 2 ** 30

/** The article may be a private tab's, of which nothing is to stay behind. */
const PICTURE_OPTIONS: LoadOptions = { size: 32 * 2 ** 20, time: 30_000, cache: 'no-store' }

/** The document of each page that has asked already: it could have changed its address since. */
const served = new WeakMap<PageView, number>()

async function serveDocument({ page, frameId, frameURL }: FrameSender): Promise<void> {
  const address = documentOfViewer(frameURL)
  if (!address || frameId !== page.documentId || served.get(page) === frameId) return
  served.set(page, frameId)

  const send = (part: DocumentPart) => page.sendToFrame(frameId, 'documentPart', part)
  let length = 0
  async function passOn(piece: string): Promise<void> {
    length += piece.length
    if (length > MAX_LENGTH) throw new Error('The document is too large.')
    if (page.documentId !== frameId) throw new Error('The viewer is gone.')
    await send({ piece })
  }

  // Any page can have the PDF viewer opened; the reader opens only where the user wanted it.
  const staysOnHost = frameURL.startsWith(PDF_VIEWER)
  const last = await platform.pages
    .withHiddenPage(page.partition, hidden => hidden.readDocument(address.href, passOn, staysOnHost))
    .catch((error: Error) => ({ error: error.message }))
  await send(last).catch(swallow)
}

async function plainPicture(request: PageRequest): Promise<Verdict> {
  const url = new URL(request.url).searchParams.get('url') ?? ''
  if (!url.startsWith('http:') || !isOuterLink(url)) return { action: 'block' }
  const { origin, hostname } = new URL(url)
  const article = documentOfViewer(platform.pages.withFrame(request.frameId)?.url ?? '')
  if (!isThisComputer(hostname) || article?.origin !== origin) return { action: 'address', url }

  // The engine lets the reader call no server on this computer. An article from one may show its own pictures.
  const picture = await requestResource(url, PICTURE_OPTIONS).catch(swallow)
  if (!picture) return { action: 'missing' }
  return {
    action: 'answer',
    status: picture.status,
    headers: { 'Content-Type': picture.type },
    body: picture.body,
  }
}

/** Gives the reader and the PDF viewer their documents, which their own origin may not read. */
export function initialize(): void {
  handle('readDocument', (_, sender) => serveDocument(sender))
  handle('wasPosted', ({ tabId, url }) => {
    const page = getView(tabId)
    return page !== undefined && platform.pages.wasPosted(page, url)
  })
  platform.internalPages.provide(PLAIN_PICTURE, plainPicture)
  platform.internalPages.widenPolicy(READER, {
    'img-src': 'https:',
    'media-src': 'https:',
    'base-uri': 'http: https: file:',
  })
  platform.internalPages.widenPolicy(PDF_VIEWER, { 'script-src': "'wasm-unsafe-eval'" })
}
