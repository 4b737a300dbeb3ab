import { once } from 'node:events'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { startBrowser, xdotool } from '../test/support/browser.ts'
import { answerSaveDialog } from '../test/support/fileChooser.ts'
import { startChromium } from '../test/support/plainChromium.ts'
import { visit } from '../test/support/tabs.ts'
import { keepTrying } from '../test/support/wait.ts'
import { median, report } from './support/figures.ts'

const MEGABYTES = 500
const MEGABYTE = Buffer.alloc(1024 * 1024, 'download')
const SIZE = MEGABYTES * MEGABYTE.length
const ROUNDS = 5
const NAME = 'large.bin'
const START = `location.href = '/${NAME}'`

const folder = mkdtempSync(join(tmpdir(), 'corvella-bench-'))
const file = join(folder, NAME)

/** Holds all but the first megabyte, so that the time for choosing a place does not count. */
let held: ServerResponse | undefined
const server = createServer(({ url }, response) => {
  if (url !== `/${NAME}`) return void response.writeHead(200, { 'Content-Type': 'text/html' }).end('Page')
  response.writeHead(200, { 'Content-Disposition': 'attachment', 'Content-Length': SIZE }).write(MEGABYTE)
  held = response
})
await once(server.listen(0, '127.0.0.1'), 'listening')
const page = `http://127.0.0.1:${(server.address() as AddressInfo).port}/page`

async function timeTransfer(): Promise<number> {
  const response = await keepTrying('the request', () => held)
  held = undefined
  const started = performance.now()
  for (let sent = 1; sent < MEGABYTES; sent++) if (!response.write(MEGABYTE)) await once(response, 'drain')
  response.end()
  while (statSync(file, { throwIfNoEntry: false })?.size !== SIZE) await sleep(2)
  const time = performance.now() - started
  rmSync(file)
  return time
}

const memoryOf = (pid: number | undefined) =>
  Number(/^VmRSS:\s+(\d+)/m.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))?.[1]) / 1024

const profile = join(folder, 'plain')
mkdirSync(join(profile, 'Default'), { recursive: true })
const preferences = {
  download: { default_directory: folder, prompt_for_download: false },
  profile: { default_content_setting_values: { automatic_downloads: 1 } },
}
writeFileSync(join(profile, 'Default', 'Preferences'), JSON.stringify(preferences))
const chromium = await startChromium(profile, page)
await keepTrying('the page', () => chromium.evaluate(`document.body.textContent === 'Page'`))

const browser = await startBrowser()
const tab = await visit(browser, page)
const ourWindow = xdotool('getactivewindow').trim()
const before = memoryOf(browser.processId)
let most = before
const watching = setInterval(() => {
  most = Math.max(most, memoryOf(browser.processId))
}, 50)

// In turns: the speed of the disk and the load of the computer change from one minute to the next.
const ours: number[] = []
const plain: number[] = []
for (let round = 0; round < ROUNDS; round++) {
  xdotool('windowactivate', '--sync', ourWindow)
  await tab.evaluate(START)
  await answerSaveDialog(browser, file)
  ours.push(await timeTransfer())
  await chromium.evaluate(START)
  plain.push(await timeTransfer())
}
clearInterval(watching)
await browser.close()
await chromium.close()
server.close()
rmSync(folder, { recursive: true, force: true, maxRetries: 5 })

const listOf = (times: number[]) => times.map(time => time.toFixed(0)).join(', ')
console.log(`${MEGABYTES} MB: ${listOf(ours)} ms; in plain Chromium ${listOf(plain)} ms`)
report('a large download against plain Chromium', median(ours) / median(plain), 1.2, ' times')
report('growth of the main process meanwhile', most - before, 30, ' MB')
