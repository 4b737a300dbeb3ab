import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { startBrowser, type TabPage } from '../test/support/browser.ts'
import { report } from './support/figures.ts'
import { closeSite, loadInNewTab, QUICK, site, timeOf } from './support/pictureSite.ts'

const TABS = 20
const REQUESTS = 5000

const folder = mkdtempSync(join(tmpdir(), 'corvella-memory-'))
process.on('exit', () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }))

const browser = await startBrowser({ userDataPath: join(folder, 'corvella') })

function reportMemory(when = ''): void {
  const status = readFileSync(`/proc/${browser.processId}/status`, 'utf8')
  const kilobytes = Number(/VmRSS:\s+(\d+)/.exec(status)?.[1])
  report(`memory of the main process with ${TABS} tabs${when}`, kilobytes / 1024, 150, ' MB')
}

/** The pages work side by side, each with as many requests at a time as the engine allows a host. */
const MAKE_REQUESTS = `globalThis.made = 0
  for (let lane = 0; lane < 6; lane++) void (async () => {
    while (made < ${REQUESTS}) await fetch('/small-${QUICK}?' + made++).then(answer => answer.text())
  })()`

async function makeRequests(pages: TabPage[]): Promise<void> {
  for (const page of pages) await page.evaluate(MAKE_REQUESTS)
  for (const { evaluate } of pages) {
    while ((await evaluate<number>('made')) < REQUESTS) await sleep(500)
  }
}

if (process.platform === 'linux') {
  const pages: TabPage[] = []
  for (let tab = 0; tab < TABS; tab++) {
    pages.push(
      await loadInNewTab(browser, `/small-${tab}`, site.replace('127.0.0.1', `tab-${tab}.localhost`)),
    )
  }
  for (const page of pages) await timeOf(page)
  reportMemory()
  console.log(`They make ${REQUESTS} requests each …`)
  await makeRequests(pages)
  reportMemory(` after ${REQUESTS} requests each`)
} else console.log('The memory of a process is read from Linux.')
await browser.close()
closeSite()
