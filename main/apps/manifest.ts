import { cleanWords } from '../../ext/cleanText.ts'
import { isRecord } from '../../messages/define.ts'
import { type IconSource, isImageData, largestSize, VECTOR_SIZE } from './iconCandidates.ts'
import { MAX_NAME } from './store.ts'
import { folderOf, placeOf, webUrl } from './values.ts'

export interface AppManifest {
  /** Empty when the manifest has none. */
  name: string
  shortName: string
  startUrl: string
  scope: string
  display: string
  icons: IconSource[]
}

const DISPLAYS = ['fullscreen', 'standalone', 'minimal-ui', 'browser']
const MAX_ICONS = 40

function parse(text: string): Record<string, unknown> | undefined {
  try {
    const value: unknown = JSON.parse(text)
    return isRecord(value) ? value : undefined
  } catch {
    return undefined
  }
}

const isForAnyPurpose = (purpose: unknown) =>
  typeof purpose !== 'string' || purpose.toLowerCase().split(/\s+/).includes('any')

/**
 * Reads a web app manifest; nothing when the text is none. Whatever it says, the app starts and stays on the site of
 * the page that names it.
 */
export function parseManifest(text: string, manifestUrl: string, pageUrl: string): AppManifest | undefined {
  const manifest = parse(text)
  if (!manifest) return undefined

  const resolve = (address: unknown): string | null => {
    if (typeof address !== 'string' || address === '') return null
    const base = [manifestUrl, pageUrl].find(each => URL.canParse(address, each))
    return base ? new URL(address, base).href : null
  }
  const onSite = (address: string | null) =>
    address && new URL(address).origin === new URL(pageUrl).origin ? address : null

  const startUrl = onSite(webUrl(resolve(manifest.start_url))) ?? pageUrl
  const wanted = onSite(webUrl(resolve(manifest.scope)))
  const scope = wanted && placeOf(startUrl).startsWith(placeOf(wanted)) ? placeOf(wanted) : folderOf(startUrl)

  const icons = (Array.isArray(manifest.icons) ? manifest.icons : []).slice(0, MAX_ICONS)
  return {
    name: cleanWords(manifest.name, MAX_NAME),
    shortName: cleanWords(manifest.short_name, MAX_NAME),
    startUrl,
    scope,
    display: DISPLAYS.find(display => display === manifest.display) ?? 'browser',
    icons: icons.filter(isRecord).flatMap(icon => {
      const src = isForAnyPurpose(icon.purpose) ? resolve(icon.src) : null
      if (!src || !(/^https?:/.test(src) || isImageData(src))) return []
      const isVector = icon.type === 'image/svg+xml' || /^[^?#]+\.svg(?:[?#]|$)/i.test(src)
      return { src, size: isVector ? VECTOR_SIZE : largestSize(icon.sizes) }
    }),
  }
}
