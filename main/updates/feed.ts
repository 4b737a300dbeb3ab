import { isRecord } from '../../messages/define.ts'
import type { Update } from '../../messages/updates.ts'
import { noAddressText, serviceAddress } from '../util/serviceAddress.ts'

const VERSION_RE = /^\d{1,5}\.\d{1,5}\.\d{1,5}$/
const MAX_HEADLINE = 160

export const isAllowedUrl = (url: string): boolean => serviceAddress(url) !== undefined

/** The request tells the feed nothing but these four values. */
export function feedUrl(configured: string, current: string, channel: unknown): string {
  if (!configured) throw new Error(noAddressText('update', 'CORVELLA_UPDATE_URL'))
  const url = serviceAddress(configured)
  if (!url) throw new Error('The update address is not a valid https:// URL.')
  const { platform, arch } = process
  const query = { current, platform, arch, channel: channel === 'beta' ? 'beta' : 'stable' }
  for (const [key, value] of Object.entries(query)) url.searchParams.set(key, value)
  return url.href
}

function sameSiteUrl(link: unknown, feed: string): string | null {
  if (typeof link !== 'string' || !link || !URL.canParse(link, feed)) return null
  const { origin, href } = new URL(link, feed)
  return origin === new URL(feed).origin && isAllowedUrl(href) ? href : null
}

const numberIn = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) ? value : null)

function updateOf(
  fields: Record<string, unknown>,
  linkOf: (link: unknown) => string | null,
): Update | undefined {
  const { version, releaseHeadline } = fields
  if (typeof version !== 'string' || !VERSION_RE.test(version)) return undefined
  return {
    version,
    releaseTime: numberIn(fields.releaseTime) || Date.now(),
    releaseHeadline: typeof releaseHeadline === 'string' ? releaseHeadline.slice(0, MAX_HEADLINE) : '',
    releaseNotes: linkOf(fields.releaseNotes),
    downloadPage: linkOf(fields.downloadPage),
    critical: fields.critical === true,
    downloadUrl: linkOf(fields.downloadUrl),
    downloadSize: numberIn(fields.downloadSize) ?? 0,
    availabilityPercent: numberIn(fields.availabilityPercent),
  }
}

/** Nothing when the feed names no release. An answer that makes no sense fails: it must not pass for "up to date". */
export function parseFeed(answer: unknown, feed: string): Update | undefined {
  if (!isRecord(answer)) throw new Error('The answer of the update server could not be read.')
  if (!('version' in answer)) return undefined
  const { url, size } = isRecord(answer.download) ? answer.download : ({} as Record<string, unknown>)
  const update = updateOf({ ...answer, downloadUrl: url, downloadSize: size }, link =>
    sameSiteUrl(link, feed),
  )
  if (!update) throw new Error('The update server named no valid version.')
  return update
}

/** An update as it was written to the disk. */
export const readUpdate = (stored: unknown): Update | undefined =>
  isRecord(stored) ? updateOf(stored, link => serviceAddress(link)?.href ?? null) : undefined
