import { execFileSync } from 'node:child_process'
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { startBrowser, type TabPage } from '../test/support/browser.ts'
import { openProxiedWeb, type Route } from '../test/support/proxiedWeb.ts'
import { typeAddress, visit } from '../test/support/tabs.ts'
import { makePDF } from '../test/viewers/makePDF.ts'
import { median, report } from './support/figures.ts'

const ROUNDS = 3
const SCROLLED_PAGES = 200

/** Two manuals of 41 and 2,415 pages from Debian; elsewhere two made-up books of these lengths. */
async function documents(): Promise<[short: Buffer, long: Buffer]> {
  const cwd = mkdtempSync(join(tmpdir(), 'corvella-pdfs-'))
  try {
    execFileSync('apt-get', ['download', 'r-doc-pdf'], { cwd, stdio: 'ignore', timeout: 120_000 })
    execFileSync('dpkg-deb', ['-x', readdirSync(cwd)[0]!, '.'], { cwd })
    const manual = (name: string) => readFileSync(join(cwd, 'usr/share/R/doc/manual', name))
    return [manual('R-data.pdf'), manual('fullrefman.pdf')]
  } catch {
    console.log('The package r-doc-pdf is not to be had: made-up documents stand in.')
    return [await makePDF({ pages: 41 }), await makePDF({ pages: 2415 })]
  } finally {
    rmSync(cwd, { recursive: true })
  }
}

let asked: number | undefined
const serve =
  (bytes: Buffer): Route =>
  response => {
    asked ??= Date.now()
    response.writeHead(200, { 'Content-Type': 'application/pdf' }).end(bytes)
  }

const [short, long] = await documents()
const web = await openProxiedWeb({ 'a.example/short': serve(short), 'a.example/long': serve(long) })
const browser = await startBrowser({ settings: web.settings })
let page!: TabPage

/** From the tab's first request on. */
async function timeToFirstPage(name: string): Promise<number> {
  await visit(browser, 'http://a.example/between')
  asked = undefined
  await typeAddress(browser, `http://a.example/${name}`)
  page = await browser.findPage(`%2F${name}`)
  await page.until(`document.querySelector('canvas')`)
  return Date.now() - asked!
}

const times = { short: [] as number[], long: [] as number[] }
for (let round = 0; round < ROUNDS; round++) {
  for (const name of ['short', 'long'] as const) times[name].push(await timeToFirstPage(name))
}
console.log(
  `to the first drawn page: ${median(times.short)} ms of 41 pages, ${median(times.long)} ms of 2,415`,
)
report('the long document against the short one', median(times.long) / median(times.short), 2, ' times')

for (let index = 0; index < SCROLLED_PAGES; index++) {
  await page.evaluate(`void document.querySelectorAll('.page-container')[${index}].scrollIntoView()`)
  await sleep(40)
}
await sleep(2000)
const drawings = await page.evaluate<number>(`document.querySelectorAll('.page canvas').length`)
report(`drawings kept after scrolling through ${SCROLLED_PAGES} pages`, drawings, 9, '')

const started = Date.now()
await page.evaluate('void parentProcessActions.startFindInPage().then(() => { globalThis.isRead = true })')
await page.until('globalThis.isRead')
const reading = Date.now() - started
console.log(`until find has the text of all 2,415 pages: ${(reading / 1000).toFixed(1)} s`)

await browser.close()
web.close()
