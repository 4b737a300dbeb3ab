import { hostOf, withoutFragment } from '../addresses.ts'

const SETTING = 'readerData'
const RECORD_LIFE = 6 * 7 * 24 * 60 * 60 * 1000

interface URLRecord {
  lastVisit: number
  /** True where the reader found an article, false where the user left reader view. */
  isReaderable: boolean
}

export interface ReaderInfo {
  /** By host name: whether the site's articles open in reader view. Absent until the user has decided. */
  domainStatus: Record<string, boolean>
  /** By address, without its fragment. */
  URLStatus: Record<string, URLRecord>
}

/** A window's or a page's copy of the settings. */
interface Settings {
  set(key: string, value: string): void
  listen(key: string, callback: (value: unknown) => void): void
}

const trimURL = (url: string) => withoutFragment(new URL(url).href)

/** Without a prototype: "constructor" is a host name too. */
const asMap = <Value>(stored: unknown): Record<string, Value> =>
  Object.assign(Object.create(null), typeof stored === 'object' ? stored : undefined)

/** Nothing for a value that can't be read. */
function readInfo(stored: unknown): ReaderInfo | undefined {
  try {
    const data = stored ? JSON.parse(String(stored))?.data : undefined
    return { domainStatus: asMap(data?.domainStatus), URLStatus: asMap(data?.URLStatus) }
  } catch {
    return undefined
  }
}

/** The memory of which pages and sites open in reader view. Every copy follows the setting. */
export function createReaderDecision(settings: Settings) {
  let info: ReaderInfo = { domainStatus: asMap({}), URLStatus: asMap({}) }

  const save = () => settings.set(SETTING, JSON.stringify({ version: 1, data: info }))

  function keepRecords(isKept: (record: URLRecord, url: string) => boolean): void {
    const gone = Object.entries(info.URLStatus).filter(([url, record]) => !record || !isKept(record, url))
    for (const [url] of gone) delete info.URLStatus[url]
    if (gone.length > 0) save()
  }

  settings.listen(SETTING, stored => {
    info = readInfo(stored) ?? info
    const oldest = Date.now() - RECORD_LIFE
    keepRecords(({ lastVisit }) => lastVisit >= oldest)
  })

  const getDomainStatus = (url: string): boolean | undefined => info.domainStatus[hostOf(url)]
  const getURLStatus = (url: string): boolean | undefined => info.URLStatus[trimURL(url)]?.isReaderable

  return {
    get info(): Readonly<ReaderInfo> {
      return info
    },
    trimURL,

    /** 1: open in reader view at once. 0: once the page looks like an article. -1: never unasked. */
    shouldRedirect(url: string): -1 | 0 | 1 {
      if (!URL.canParse(url)) {
        console.warn('failed to parse URL')
        return -1
      }
      const isReaderable = getURLStatus(url)
      if (isReaderable !== undefined) return isReaderable ? 1 : -1
      return getDomainStatus(url) === true && new URL(url).pathname !== '/' ? 0 : -1
    },

    setDomainStatus(url: string, opensInReader: boolean): void {
      info.domainStatus[hostOf(url)] = opensInReader
      save()
    },
    getDomainStatus,

    setURLStatus(url: string, isReaderable: boolean): void {
      info.URLStatus[trimURL(url)] = { lastVisit: Date.now(), isReaderable }
      save()
    },
    getURLStatus,

    /** Forgets the pages that were read since a time. What was decided for a whole site stays. */
    forgetPages: (since: number): void => keepRecords(({ lastVisit }) => lastVisit < since),

    /** Forgets one page. Imported places can have addresses that are none. */
    forgetPage(url: string): void {
      const address = URL.canParse(url) && trimURL(url)
      keepRecords((_record, other) => other !== address)
    },

    /** The records of the other addresses on the same host. */
    getSameDomainStatuses: (url: string): URLRecord[] =>
      Object.entries(info.URLStatus)
        .filter(([other]) => other !== url && URL.canParse(other) && hostOf(other) === hostOf(url))
        .map(([, record]) => record),
  }
}
