import { STORE_HOSTS } from '../../../messages/extensions.ts'
import { platform } from '../../../platform/index.ts'
import { LoadError } from '../../../platform/services/resourceLoader.ts'
import { requestResource } from '../../util/resources.ts'

const MAX_PACKAGE = 150 * 1024 * 1024
const LIMITS = { size: MAX_PACKAGE, silence: 60_000, time: 30 * 60_000 }

const DOWNLOAD = 'https://clients2.google.com/service/update2/crx'
/** Where the store's operator keeps packages. */
const OPERATOR_HOST = /(?:^|\.)(?:google|gvt1)\.com$|\.googleusercontent\.com$/

/** The end-to-end tests put a server of their own in the place of every service. */
const testServer = process.env.CORVELLA_TEST_SERVICES

const isId = (text: string) => /^[a-p]{32}$/.test(text)

/** The extension's id, from itself or from the address of its page in the store. */
export function parseStoreId(input: unknown): string | null {
  const text = String(input ?? '').trim()
  if (isId(text)) return text
  if (!URL.canParse(text)) return null
  const { protocol, host, pathname } = new URL(text)
  const [storeHost, oldHost] = STORE_HOSTS
  const isDetailPage =
    (host === storeHost && pathname.startsWith('/detail/')) ||
    (host === oldHost && pathname.startsWith('/webstore/detail/'))
  if (protocol !== 'https:' || !isDetailPage) return null
  return pathname.split('/').findLast(isId) ?? null
}

function addressOf(id: string): string {
  const version = platform.engine.product.split('/')[1] ?? '150.0.0.0'
  const query = `response=redirect&prodversion=${encodeURIComponent(version)}&acceptformat=crx2,crx3&x=id%3D${id}%26installsource%3Dondemand%26uc`
  return inTest(`${DOWNLOAD}?${query}`)
}

export function inTest(address: string): string {
  const { pathname, search } = new URL(address)
  return testServer ? testServer + pathname + search : address
}

const isOfOperator = (host: string) =>
  OPERATOR_HOST.test(host) || (testServer !== undefined && host === new URL(testServer).hostname)

function sentenceFor({ reason }: LoadError, foreignHost: string): string {
  switch (reason) {
    case 'time':
      return 'The Chrome Web Store did not respond. Try again.'
    case 'size':
      return 'The extension is too large to install.'
    case 'redirect':
      return `The download was redirected to an unexpected site (${foreignHost}).`
    case 'interrupted':
      return 'The download from the Chrome Web Store was interrupted. Try again.'
    default:
      return 'Could not reach the Chrome Web Store. Check your internet connection.'
  }
}

/** Hands the package over as it arrives; fails with a sentence for the user. */
export async function downloadCrx(id: string, take: (piece: Uint8Array) => void): Promise<void> {
  let foreignHost = ''
  let isEmpty = true
  await platform.helper.proxyInForce()
  const { status } = await requestResource(addressOf(id), {
    ...LIMITS,
    mayFollow(url) {
      const { hostname } = new URL(url)
      if (!isOfOperator(hostname)) foreignHost = hostname
      return !foreignHost
    },
    onPiece(piece) {
      isEmpty = false
      take(piece)
    },
  }).catch(error => {
    throw error instanceof LoadError ? new Error(sentenceFor(error, foreignHost)) : error
  })
  if (status === 204 || status === 404) {
    throw new Error(
      'The Chrome Web Store no longer offers a download for this extension. Google removed older (Manifest V2) extensions such as the original uBlock Origin; look for a newer version (for example uBlock Origin Lite).',
    )
  }
  if (status < 200 || status > 299) throw new Error(`The Chrome Web Store download failed (HTTP ${status}).`)
  if (isEmpty) {
    throw new Error('The Chrome Web Store sent an empty file. The extension may not be available.')
  }
}
