import type { Protocol } from 'devtools-protocol'
import { swallow } from '../debug.ts'
import { callWindow, type Guest } from './guest.ts'

const LIMIT = 10_000
/** All that a site can store besides cookies. */
const STORAGE = 'local_storage,indexeddb,cache_storage,service_workers,file_systems,storage_buckets'

/** All of a cookie but its value, which never leaves the layer. */
export type Cookie = Pick<
  Protocol.Network.Cookie,
  'name' | 'domain' | 'path' | 'expires' | 'session' | 'secure' | 'httpOnly' | 'sameSite' | 'partitionKey'
>

/** Takes away all that sites have stored in the partition of a page: cookies, storage, workers and caches. */
export async function clearPartition({ session, command }: Guest): Promise<void> {
  await session.send('Storage.clearDataForOrigin', { origin: '*', storageTypes: 'all' }, LIMIT)
  // The protocol empties the caches of all partitions or of none; the element those of its own.
  await command('clear')
}

const identity = ({ name, domain, path, partitionKey }: Cookie) => ({ name, domain, path, partitionKey })

/** What sites keep in the partition of a page. Any page of it will do, an empty one too. */
export class PartitionData {
  readonly #guest: () => Promise<Guest>

  constructor(guest: () => Promise<Guest>) {
    this.#guest = guest
  }

  /** All that sites have stored, with their icons, which lie in the cache of the browser's own loads. */
  async clear(): Promise<void> {
    const guest = await this.#guest()
    await clearPartition(guest)
    await guest.session.send('Network.clearBrowserCache')
  }

  async cookies(): Promise<Cookie[]> {
    const { cookies } = await (await this.#guest()).session.send('Network.getAllCookies', undefined, LIMIT)
    return cookies.map(({ value: _value, ...cookie }) => cookie)
  }

  /** Gives how many are really gone: the engine reports success also for a cookie that it has kept. */
  async removeCookies(isMeant: (cookie: Cookie) => boolean): Promise<number> {
    const { session } = await this.#guest()
    const meant = (await this.cookies()).filter(isMeant).map(identity)
    await Promise.all(meant.map(each => session.send('Network.deleteCookies', each, LIMIT).catch(swallow)))
    const left = new Set((await this.cookies()).map(cookie => JSON.stringify(identity(cookie))))
    return meant.filter(each => !left.has(JSON.stringify(each))).length
  }

  /** In bytes. The engine does not count local storage. */
  async usage(origin: string): Promise<number> {
    const { session } = await this.#guest()
    return (await session.send('Storage.getUsageAndQuota', { origin }, LIMIT)).usage
  }

  /** Leaves the cookies, and what an origin has stored as a frame of another site. */
  async clearStorage(origins: readonly string[]): Promise<void> {
    const { session } = await this.#guest()
    await Promise.all(
      origins.map(origin => session.send('Storage.clearDataForOrigin', { origin, storageTypes: STORAGE })),
    )
  }

  /** Cookies and storage of every site. */
  async clearAllSites(): Promise<void> {
    const { session } = await this.#guest()
    await session.send('Storage.clearDataForOrigin', { origin: '*', storageTypes: `cookies,${STORAGE}` })
  }

  /** The files of all sites, with the code compiled from them: the engine can't empty the cache of one. */
  async clearCache(): Promise<void> {
    const { window, id } = await this.#guest()
    await callWindow(window, 'clearCache', id)
  }

  /** Also that of the browser's own loads, in which the icons of sites lie. */
  async clearAllCaches(): Promise<void> {
    await this.clearCache()
    await (await this.#guest()).session.send('Network.clearBrowserCache')
  }
}
