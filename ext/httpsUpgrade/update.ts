/**
 * Rewrites `httpsTopSites.json` from a published Tranco ranking, whose lines are a rank, a comma and a domain:
 *
 *     npx tsx ext/httpsUpgrade/update.ts <address of the full ranking>
 *
 * Every published ranking has an address of its own. The old file stays when the download fails or ends early.
 */
import { writeFileSync } from 'node:fs'
import { createInterface } from 'node:readline'
import { Readable } from 'node:stream'
import type { ReadableStream } from 'node:stream/web'

const siteCount = 1000

async function downloadTopSites(address: string): Promise<string[]> {
  const response = await fetch(address)
  if (!response.ok || !response.body) throw new Error(`${address} answered ${response.status}`)

  const ranking = Readable.fromWeb(response.body as ReadableStream)
  const sites: string[] = []
  for await (const line of createInterface({ input: ranking })) {
    const [rank, domain] = line.trim().split(',')
    if (!domain || Number(rank) !== sites.length + 1) throw new Error(`Not a line of a ranking: ${line}`)
    sites.push(domain)
    if (sites.length === siteCount) break
  }
  ranking.destroy()
  if (sites.length < siteCount) throw new Error(`The ranking ended after ${sites.length} sites`)
  return sites
}

const address = process.argv[2]
if (!address) throw new Error('Give the address of the full ranking')

const sites = await downloadTopSites(address)
writeFileSync(new URL('httpsTopSites.json', import.meta.url), `${JSON.stringify(sites, null, 2)}\n`)
console.log(`${sites.length} sites written`)
