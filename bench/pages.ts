import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { keepTrying, startBrowser, type TabPage } from '../test/support/browser.ts'
import { type PlainChromium, startChromium } from '../test/support/plainChromium.ts'
import { median, percentile, report } from './support/figures.ts'

const RESOURCES = 300
const ANSWER_DELAY = 20
const AD_DELAY = 100
const RUNS = 15
const SWITCHES = 60
const TABS = 20
const CLOSED_TABS = 30
const REQUESTS = 5000
/** In the address of what is answered at once. */
const QUICK = 'quick'

/** EasyList has a rule for this path. */
const AD = 'ads/banners/banner'

/** One pixel: what the engine does with a picture must not hide what we do with its request. */
const PICTURE = Buffer.from('R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7', 'base64')

const folder = mkdtempSync(join(tmpdir(), 'corvella-pages-'))
process.on('exit', () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }))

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
const site = `http://127.0.0.1:${port}`

const LOAD_TIME = `(() => {
  const { loadEventEnd, startTime } = performance.getEntriesByType('navigation')[0]
  return loadEventEnd && loadEventEnd - startTime
})()`

const timeOf = (page: Pick<PlainChromium, 'evaluate'>) =>
  keepTrying('a loaded page', () => page.evaluate<number>(LOAD_TIME))

/** Loads an address in the selected tab without keys: they would go to whichever browser has the focus. */
async function load(path: string): Promise<TabPage> {
  await browser.evaluate(`corvellaWindow.endpoint.invoke('loadURLInView', {
    id: document.querySelector('.tab-item.active').dataset.tab,
    url: '${site}${path}',
  })`)
  return browser.findPage(path)
}

async function openTab(path: string): Promise<TabPage> {
  await browser.evaluate(`document.getElementById('add-tab-button').click()`)
  return load(path)
}

const browser = await startBrowser({ userDataPath: join(folder, 'corvella') })

async function compareLoads(name: string, aim: number): Promise<void> {
  const chromium = await startChromium(join(folder, 'chromium'), `${site}/small`)
  const ours: number[] = []
  const plain: number[] = []
  for (let run = 0; run < RUNS; run++) {
    ours.push(await timeOf(await load(`/${name}-${run}`)))
    await chromium.evaluate(`location.href = '${site}/${name}-${run}'; 0`)
    await keepTrying('the next page', () =>
      chromium.evaluate<boolean>(`location.pathname === '/${name}-${run}'`),
    )
    plain.push(await timeOf(chromium))
  }
  await chromium.close()
  console.log(`Corvella ${median(ours).toFixed(0)} ms, Chromium ${median(plain).toFixed(0)} ms (medians)`)
  report('load against Chromium', median(ours) / median(plain), aim, ' times')
}

/** Runs in a tab's page: notes when it has drawn its first frame after it was shown. */
const WATCH_FRAMES = `globalThis.drawn = []
  document.addEventListener('visibilitychange', () => {
    if (!document.hidden) requestAnimationFrame(() => drawn.push(performance.timeOrigin + performance.now()))
  })`

async function timeSwitches(): Promise<void> {
  console.log(`Switching between ${TABS} loaded tabs …`)
  const pages: TabPage[] = []
  for (let tab = 0; tab < TABS; tab++) {
    const page = await openTab(`/small-${tab}`)
    await timeOf(page)
    await page.evaluate(WATCH_FRAMES)
    pages.push(page)
  }
  const times: number[] = []
  for (let turn = 0; turn < SWITCHES; turn++) {
    const number = (turn * 7) % TABS
    const page = pages[number]!
    const before = await page.evaluate<number>('drawn.length')
    const started = await browser.evaluate<number>(`(() => {
      const tabs = [...document.querySelectorAll('.tab-item')]
      tabs.at(${number - TABS}).click()
      return performance.timeOrigin + performance.now()
    })()`)
    await page.until(`drawn.length > ${before}`)
    times.push((await page.evaluate<number>('drawn.at(-1)')) - started)
    await sleep(150)
  }
  report('switch to a loaded tab (95th percentile)', percentile(times, 95), 50, ' ms')
}

function reportMemory(): void {
  const status = readFileSync(`/proc/${browser.processId}/status`, 'utf8')
  const kilobytes = Number(/VmRSS:\s+(\d+)/.exec(status)?.[1])
  report(`memory of the main process with ${TABS} tabs`, kilobytes / 1024, 150, ' MB')
}

const windowMemory = () =>
  browser.evaluate<number>(`corvellaWindow.endpoint.invoke('taskman:snapshot')
    .then(({ rows }) => rows.find(row => row.kind === 'ui').memory / 2 ** 20)`)

async function reportGrowth(): Promise<void> {
  const before = await windowMemory()
  for (let tab = 0; tab < CLOSED_TABS; tab++) {
    await timeOf(await openTab(`/small-closed-${tab}`))
    // The window takes its picture of the page.
    await sleep(500)
    await browser.click('.tab-item.active', 2)
  }
  report(
    `growth of the window's process over ${CLOSED_TABS} closed tabs`,
    (await windowMemory()) - before,
    30,
    ' MB',
  )
}

async function compareCapture(): Promise<void> {
  const times = { on: [] as number[], off: [] as number[] }
  for (let run = 0; run < RUNS; run++) {
    for (const state of ['off', 'on'] as const) {
      await browser.evaluate(`corvellaWindow.endpoint.invoke('devtools:set-capture', ${state === 'on'})`)
      times[state].push(await timeOf(await load(`/capture-${state}-${run}`)))
    }
  }
  report('load with network capture against without', median(times.on) / median(times.off), 1.05, ' times')
}

async function makeRequests(): Promise<void> {
  console.log(`${TABS} tabs make ${REQUESTS} requests each …`)
  for (let tab = 0; tab < TABS; tab++) {
    const page = await browser.findPage(`/small-${tab}`)
    for (let made = 0; made < REQUESTS; made += 250) {
      await page.evaluate(`Promise.all(Array.from({ length: 250 }, (_, number) =>
        fetch('/small-${QUICK}?' + number).then(answer => answer.text()))).then(() => {})`)
    }
  }
}

await reportGrowth()
console.log(`Loading a page with ${RESOURCES} pictures, each answered after ${ANSWER_DELAY} ms …`)
await compareLoads('many', 1.2)
console.log(`The same page, with a third of them ads that answer after ${AD_DELAY} ms …`)
await compareLoads('ads', 1)
await compareCapture()
await timeSwitches()
if (process.platform === 'linux') {
  reportMemory()
  await makeRequests()
  reportMemory()
}
await browser.close()
server.closeAllConnections()
server.close()
