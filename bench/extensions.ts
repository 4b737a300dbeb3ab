import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { AUTOCONSENT, UBLOCK, whenUblockFilters } from '../test/extensions/realExtensions.ts'
import { installed, profileWith, whenLoaded } from '../test/extensions/support.ts'
import { type Browser, findTarget, keepTrying, startBrowser } from '../test/support/browser.ts'
import { startChromium } from '../test/support/plainChromium.ts'
import { median, report } from './support/figures.ts'
import { closeSite, load, loadAgainst, RESOURCES, RUNS, site, timeOf } from './support/pictureSite.ts'

const folders = [mkdtempSync(join(tmpdir(), 'corvella-extensions-'))]
process.on('exit', () => {
  for (const folder of folders) rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
})

async function startWith(folder: string, extensionNetworking: boolean): Promise<Browser> {
  const extension = installed(folder)
  folders.push(profileWith([extension], { extensionNetworking }))
  const browser = await startBrowser({ userDataPath: folders.at(-1) })
  await whenLoaded(browser, extension)
  return browser
}

async function timeAds(browser: Browser, blocker: string): Promise<void> {
  const times: number[] = []
  for (let run = 0; run < RUNS / 2; run++) times.push(await timeOf(await load(browser, `/ads-${run}`)))
  console.log(`With a third of them ads, blocked by ${blocker}: ${median(times).toFixed(0)} ms`)
}

console.log(`Loading a page with ${RESOURCES} pictures, with autoconsent in both browsers …`)
const consenting = await startWith(AUTOCONSENT, false)
const chromium = await startChromium(
  folders[0]!,
  `${site}/small`,
  `--load-extension=${installed(AUTOCONSENT).path}`,
)
await keepTrying('its worker in Chromium', () =>
  findTarget(chromium.port, ({ url }) => url.endsWith('background.bundle.js')),
)
report('load against Chromium', await loadAgainst(consenting, chromium, 'many'), 1.25, ' times')
await chromium.close()
await timeAds(consenting, 'our own filter')
await consenting.close()

const blocking = await startWith(UBLOCK, true)
await whenUblockFilters(blocking)
await timeAds(blocking, 'uBlock Origin')
await blocking.close()
closeSite()
