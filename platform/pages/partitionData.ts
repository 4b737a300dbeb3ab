import type { Guest } from './guest.ts'

const LIMIT = 10_000

/** Takes away all that sites have stored in the partition of a page: cookies, storage, workers and caches. */
export async function clearPartition({ session, command }: Guest): Promise<void> {
  await session.send('Storage.clearDataForOrigin', { origin: '*', storageTypes: 'all' }, LIMIT)
  // The protocol empties the caches of all partitions or of none; the element those of its own.
  await command('clear')
}

/** Removes the cookies of one host. Those that it shares with its parent domain, or with others, stay. */
export async function removeCookies({ session }: Guest, host: string): Promise<void> {
  const { cookies } = await session.send('Network.getAllCookies', undefined, LIMIT)
  const ofHost = cookies.filter(({ domain }) => domain.replace(/^\./, '') === host)
  await Promise.all(
    ofHost.map(({ name, domain, path, partitionKey }) =>
      session.send('Network.deleteCookies', { name, domain, path, partitionKey }, LIMIT),
    ),
  )
}
