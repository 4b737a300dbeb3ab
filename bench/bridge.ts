import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { callTool } from '../test/support/bridge.ts'
import { startChromium } from '../test/support/plainChromium.ts'
import { openSite } from '../test/support/site.ts'
import { connectPlaywright, startWithTabsPort } from '../test/support/tabsPort.ts'
import { median, report } from './support/figures.ts'

const RUNS = 9
const EVALUATIONS = 200
const TOOL_CALLS = 200

const pictures = Array.from({ length: 30 }, (_, n) => `<img src="${n}.svg">`).join('')
const drawings = Object.fromEntries(
  Array.from({ length: 30 }, (_, n) => [
    `${n}.svg`,
    '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>',
  ]),
)
const site = await openSite({ page: `<h1>Pictures</h1>${pictures}`, ...drawings })
const url = `${site.address}/page`
const folder = mkdtempSync(join(tmpdir(), 'corvella-bench-'))
process.on('exit', () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }))

async function timeOf(work: () => Promise<unknown>): Promise<number> {
  const started = performance.now()
  await work()
  return performance.now() - started
}

async function drive(host: string) {
  const client = await connectPlaywright(host)
  const page = client.contexts()[0]!.pages()[0]!
  const times = { load: [] as number[], evaluate: [] as number[] }
  const evaluateAll = async () => {
    for (let n = 0; n < EVALUATIONS; n++) await page.evaluate(`${n} + 1`)
  }
  async function run(): Promise<void> {
    times.load.push(await timeOf(() => page.goto(url)))
    times.evaluate.push(await timeOf(evaluateAll))
  }
  return {
    run,
    medians: () => ({ load: median(times.load), evaluate: median(times.evaluate) }),
    close: () => client.close(),
  }
}

const browser = await startWithTabsPort({ settings: { bridgeAlwaysAllow: true } })
const app = await browser.connect()
await callTool(app, 'navigate', { url })
const chromium = await startChromium(folder, url)
const drivers = [await drive(browser.host), await drive(`127.0.0.1:${chromium.port}`)] as const
// In turns, so that both meet the same load of the computer.
for (let run = 0; run < RUNS; run++) for (const driver of drivers) await driver.run()
for (const driver of drivers) await driver.close()
await chromium.close()

const roundTrips: number[] = []
for (let call = 0; call < TOOL_CALLS; call++) roundTrips.push(await timeOf(() => callTool(app, 'list_tabs')))
await browser.close()
site.close()

const [ours, plain] = [drivers[0].medians(), drivers[1].medians()]
for (const [name, { load, evaluate }] of Object.entries({ 'Tabs-only port': ours, 'Plain Chromium': plain }))
  console.log(
    `${name}: ${EVALUATIONS} evaluations ${evaluate.toFixed(0)} ms, page load ${load.toFixed(0)} ms`,
  )
console.log(`tools/call (list_tabs) by the official client: ${median(roundTrips).toFixed(1)} ms`)
report(
  'Playwright against plain Chromium',
  (ours.load + ours.evaluate) / (plain.load + plain.evaluate),
  1.5,
  ' times',
)
