import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { setTimeout as sleep } from 'node:timers/promises'
import { type Browser, keepTrying, type TabPage } from '../../test/support/browser.ts'
import type { PlainChromium } from '../../test/support/plainChromium.ts'
import { median } from './figures.ts'

export const RESOURCES = 300
export const ANSWER_DELAY = 20
export const AD_DELAY = 100
export const RUNS = 15
/** In the address of what is answered at once. */
export const QUICK = 'quick'

/** EasyList has a rule for this path. */
const AD = 'ads/banners/banner'

/** One pixel: what the engine does with a picture must not hide what we do with its request. */
const PICTURE = Buffer.from('R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7', 'base64')

/** The pictures are on another host, so that the lists judge each of them. */
function pictures(path: string): string {
  const count = path.startsWith('/small') ? 0 : RESOURCES
  return Array.from({ length: count }, (_, number) => {
    const isAd = path.startsWith('/ads') && number % 3 === 0
    return `<img src="http://pictures.localhost:${port}/${isAd ? AD : 'picture'}-${number}.gif">`
  }).join('')
}

const server = createServer(async ({ url = '' }, response) => {
  if (!url.includes(QUICK)) await sleep(url.includes(AD) ? AD_DELAY : ANSWER_DELAY)
  const isPicture = url.endsWith('.gif')
  response.setHeader('Content-Type', isPicture ? 'image/gif' : 'text/html')
  response.setHeader('Cache-Control', 'no-store')
  response.end(isPicture ? PICTURE : `<!doctype html><title>page</title>${pictures(url)}`)
}).listen(0, '127.0.0.1')
await new Promise(resolve => server.once('listening', resolve))
const { port } = server.address() as AddressInfo
export const site = `http://127.0.0.1:${port}`

const LOAD_TIME = `(() => {
  const { loadEventEnd, startTime } = performance.getEntriesByType('navigation')[0]
  return loadEventEnd && loadEventEnd - startTime
})()`

export const timeOf = (page: Pick<PlainChromium, 'evaluate'>) =>
  keepTrying('a loaded page', () => page.evaluate<number>(LOAD_TIME))

/** Loads an address in the selected tab without keys: they would go to whichever browser has the focus. */
export async function load(browser: Browser, path: string, origin = site): Promise<TabPage> {
  await browser.evaluate(`corvellaWindow.endpoint.invoke('loadURLInView', {
    id: document.querySelector('.tab-item.active').dataset.tab,
    url: '${origin}${path}',
  })`)
  return browser.findPage(path)
}

export async function loadInNewTab(browser: Browser, path: string, origin?: string): Promise<TabPage> {
  await browser.evaluate(`document.getElementById('add-tab-button').click()`)
  return load(browser, path, origin)
}

/** Loads pages whose paths begin with this name in both, by turns. Gives our time as a multiple of Chromium's. */
export async function loadAgainst(browser: Browser, chromium: PlainChromium, name: string): Promise<number> {
  const ours: number[] = []
  const plain: number[] = []
  for (let run = 0; run < RUNS; run++) {
    ours.push(await timeOf(await load(browser, `/${name}-${run}`)))
    await chromium.evaluate(`location.href = '${site}/${name}-${run}'; 0`)
    await keepTrying('the next page', () =>
      chromium.evaluate<boolean>(`location.pathname === '/${name}-${run}'`),
    )
    plain.push(await timeOf(chromium))
  }
  console.log(`Corvella ${median(ours).toFixed(0)} ms, Chromium ${median(plain).toFixed(0)} ms (medians)`)
  return median(ours) / median(plain)
}

export function closeSite(): void {
  server.closeAllConnections()
  server.close()
}
