import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Cookie } from '../../platform/pages/partitionData.ts'
import { deleteSite, listSites } from './storedData.ts'

function partition(domains: string[], usage: (origin: string) => number) {
  const cleared: string[] = []
  return {
    cleared,
    cookies: async () => domains.map(domain => ({ domain }) as Cookie),
    removeCookies: async () => 0,
    usage: async (origin: string) => usage(origin),
    clearStorage: async (origins: readonly string[]) => void cleared.push(...origins),
    clear: async () => {},
    clearAllSites: async () => {},
    clearCache: async () => {},
    clearAllCaches: async () => {},
  }
}

const CANDIDATES = ['https://app.stored.com:8443/page', 'https://nothing.com/', 'zuli://settings', 7]

test('a site is listed for its cookies or its stored bytes', async () => {
  const data = partition(['.shop.com', 'www.shop.com'], origin => (origin.includes('stored') ? 2000 : 0))
  const { sites, storageMeasured } = await listSites(data, CANDIDATES)
  assert.equal(storageMeasured, true)
  assert.deepEqual(
    sites.map(({ site, cookies, bytes }) => [site, cookies, bytes]),
    [
      ['shop.com', 2, 0],
      ['stored.com', 0, 2000],
    ],
  )
})

test('when nothing can be measured the list says so, and claims no size', async () => {
  const { sites, storageMeasured } = await listSites(
    partition(['shop.com'], () => assert.fail('gone')),
    CANDIDATES,
  )
  assert.deepEqual(
    [storageMeasured, sites.map(({ site, bytes }) => [site, bytes])],
    [false, [['shop.com', null]]],
  )
})

test("deleting a site clears its own origins and no neighbour's", async () => {
  const hostsCleared = async (site: string) => {
    const data = partition(['.mail.stored.com', 'other.com'], () => 0)
    await deleteSite(data, site, CANDIDATES)
    return [...new Set(data.cleared.map(origin => new URL(origin).host))].sort()
  }
  assert.deepEqual(await hostsCleared('stored.com'), [
    'app.stored.com:8443',
    'mail.stored.com',
    'stored.com',
    'www.stored.com',
  ])
  assert.deepEqual(await hostsCleared('127.0.0.1'), ['127.0.0.1'])
})
