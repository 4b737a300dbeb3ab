import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { startBrowser, type TabPage } from '../test/support/browser.ts'
import { startChromium } from '../test/support/plainChromium.ts'
import { median, percentile, report } from './support/figures.ts'
import {
  AD_DELAY,
  ANSWER_DELAY,
  closeSite,
  load,
  loadAgainst,
  loadInNewTab,
  RESOURCES,
  RUNS,
  site,
  timeOf,
} from './support/pictureSite.ts'

const SWITCHES = 60
const TABS = 20
const CLOSED_TABS = 30

const folder = mkdtempSync(join(tmpdir(), 'corvella-pages-'))
process.on('exit', () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }))

const browser = await startBrowser({ userDataPath: join(folder, 'corvella') })

async function compareLoads(name: string, aim: number): Promise<void> {
  const chromium = await startChromium(join(folder, 'chromium'), `${site}/small`)
  const ratio = await loadAgainst(browser, chromium, name)
  await chromium.close()
  report('load against Chromium', ratio, aim, ' times')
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
    const page = await loadInNewTab(browser, `/small-${tab}`)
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

const windowMemory = () =>
  browser.evaluate<number>(`corvellaWindow.endpoint.invoke('taskman:snapshot')
    .then(({ rows }) => rows.find(row => row.kind === 'ui').memory / 2 ** 20)`)

async function growthByClosedTabs(round: string): Promise<number> {
  const before = await windowMemory()
  for (let tab = 0; tab < CLOSED_TABS; tab++) {
    await timeOf(await loadInNewTab(browser, `/small-closed-${round}-${tab}`))
    // The window takes its picture of the page.
    await sleep(500)
    await browser.click('.tab-item.active', 2)
  }
  return (await windowMemory()) - before
}

/** The first tabs fill the window's caches; a leak goes on after them. */
async function reportGrowth(): Promise<void> {
  const first = await growthByClosedTabs('first')
  console.log(
    `The window's process grew by ${first.toFixed(0)} MB over its first ${CLOSED_TABS} closed tabs.`,
  )
  report(`its growth over the next ${CLOSED_TABS}`, await growthByClosedTabs('next'), 30, ' MB')
}

async function compareCapture(): Promise<void> {
  const times = { on: [] as number[], off: [] as number[] }
  for (let run = 0; run < RUNS; run++) {
    for (const state of ['off', 'on'] as const) {
      await browser.evaluate(`corvellaWindow.endpoint.invoke('devtools:set-capture', ${state === 'on'})`)
      times[state].push(await timeOf(await load(browser, `/capture-${state}-${run}`)))
    }
  }
  report('load with network capture against without', median(times.on) / median(times.off), 1.05, ' times')
}

await reportGrowth()
console.log(`Loading a page with ${RESOURCES} pictures, each answered after ${ANSWER_DELAY} ms …`)
await compareLoads('many', 1.2)
console.log(`The same page, with a third of them ads that answer after ${AD_DELAY} ms …`)
await compareLoads('ads', 1)
await compareCapture()
await timeSwitches()
await browser.close()
closeSite()
