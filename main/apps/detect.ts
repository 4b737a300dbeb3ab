import { cleanWords } from '../../ext/cleanText.ts'
import { MAX_MANIFEST, type PageFacts } from '../../messages/apps.ts'
import { isRecord } from '../../messages/define.ts'
import type { PageView } from '../../platform/pages/pageView.ts'
import { refuse } from '../util/answers.ts'
import { loadResource } from '../util/resources.ts'
import { iconCandidates } from './iconCandidates.ts'
import { pickIcon } from './icons.ts'
import { type AppManifest, parseManifest } from './manifest.ts'
import { askPage } from './pageScript.ts'
import { type InstalledApp, MAX_NAME } from './store.ts'
import { folderOf, hexColor, webUrl } from './values.ts'

/** The app that a site would make. */
export interface Detection
  extends Pick<
    InstalledApp,
    | 'name'
    | 'startUrl'
    | 'scope'
    | 'themeColor'
    | 'backgroundColor'
    | 'display'
    | 'manifestUrl'
    | 'fromManifest'
  > {
  ok: true
  manifestError: string | null
  png: Buffer | undefined
}

const MAX_ERROR = 120

/** Four bytes are the most that a character takes. */
const MANIFEST_LIMITS = { size: 4 * MAX_MANIFEST, time: 8000 }

/** A page's policy, or its manifest's place on another site, can keep the page itself from reading it. */
async function fetchManifest(url: string): Promise<string | undefined> {
  const resource = await loadResource(url, MANIFEST_LIMITS)
  const text = resource && new TextDecoder().decode(resource.body)
  return text && text.length <= MAX_MANIFEST ? text : undefined
}

async function readManifest(
  { manifestUrl, manifestText }: Partial<PageFacts>,
  pageUrl: string,
): Promise<AppManifest | undefined> {
  const url = webUrl(manifestUrl)
  if (!url) return undefined
  const text = typeof manifestText === 'string' ? manifestText : await fetchManifest(url)
  return text === undefined ? undefined : parseManifest(text, url, pageUrl)
}

const isIconLink = (icon: unknown): icon is PageFacts['icons'][number] =>
  isRecord(icon) && typeof icon.src === 'string'

/** Works out the app from the site's manifest, and without one from the page itself. */
export async function detect(page: PageView): Promise<Detection | ReturnType<typeof refuse>> {
  const pageUrl = webUrl(page.url)
  if (!pageUrl) return refuse('Only web pages (http or https) can be installed as apps.')
  const facts = await askPage(page, 'readPage')
  if (!isRecord(facts)) return refuse('Could not read this page.')
  if (page.isDestroyed || webUrl(page.url) !== pageUrl) return refuse('The page changed. Try again.')

  const { title, manifestError, icons, meta, colors } = facts as Partial<PageFacts>
  const manifest = await readManifest(facts, pageUrl)
  const ofPage = Array.isArray(icons) ? icons.filter(isIconLink) : []
  const why = cleanWords(manifestError, MAX_ERROR) || 'The manifest could not be read.'
  return {
    ok: true,
    name: manifest?.name || manifest?.shortName || cleanWords(title, MAX_NAME) || new URL(pageUrl).host,
    startUrl: manifest?.startUrl ?? pageUrl,
    scope: manifest?.scope ?? folderOf(pageUrl),
    display: manifest?.display ?? 'standalone',
    themeColor: hexColor(colors?.theme) ?? hexColor(meta),
    backgroundColor: hexColor(colors?.background),
    fromManifest: manifest !== undefined,
    manifestUrl: manifest ? webUrl(facts.manifestUrl) : null,
    manifestError: manifest || !facts.manifestUrl ? null : why,
    png: await pickIcon(page, iconCandidates(manifest?.icons ?? [], ofPage, pageUrl)),
  }
}
