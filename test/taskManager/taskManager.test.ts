import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { createServer } from 'node:http'
import { after, before, test } from 'node:test'
import type { EndAnswer, ProcessRow, SnapshotAnswer } from '../../messages/taskManager.ts'
import { profileWith, writeExtension } from '../extensions/support.ts'
import { type Browser, startBrowser, type TabPage } from '../support/browser.ts'
import { invoke } from '../support/ipc.ts'
import { listen } from '../support/listen.ts'
import { openTab, visit } from '../support/tabs.ts'
import { becomes, keepTrying } from '../support/wait.ts'

const KEEP_WORKER = `navigator.serviceWorker.register('/worker.js')
  setInterval(async () => (await navigator.serviceWorker.ready).active.postMessage(0), 1000)`

const server = createServer(({ url, socket }, response) => {
  const frame = `<iframe src="http://localhost:${socket.localPort}/frame"></iframe>`
  response.setHeader('Content-Type', url === '/worker.js' ? 'text/javascript' : 'text/html')
  if (url === '/worker.js') response.end(`addEventListener('message', () => {})`)
  else if (url === '/frame') response.end(`<script>${KEEP_WORKER}</script>`)
  else response.end(url === '/host' ? `<title>Host</title>${frame}` : '<title>Twin</title>')
})
const { port, close } = await listen(server)
const site = `http://127.0.0.1:${port}`

const old = writeExtension(
  'Old',
  { manifest_version: 2, background: { scripts: ['background.js'] } },
  { 'background.js': '' },
)

let browser: Browser
let calm: TabPage
let busy: TabPage

async function open(path: string): Promise<TabPage> {
  await openTab(browser, site + path)
  const page = await browser.findPage(path)
  await page.until(`document.readyState === 'complete' && document.hasFocus()`)
  return page
}

before(async () => {
  browser = await startBrowser({ userDataPath: profileWith([old]) })
  calm = await visit(browser, `${site}/calm`)
  busy = await open('/busy')
  await open('/host')
})

after(async () => {
  await browser.close()
  close()
})

const snapshot = () => invoke<SnapshotAnswer>(browser, 'taskman:snapshot')
const textOf = (selector: string) =>
  browser.evaluate<string>(`document.querySelector('${selector}')?.textContent`)

const rowOfTab = (path: string) =>
  keepTrying(`the process of ${path}`, async () =>
    (await snapshot()).rows.find(({ items }) =>
      items.some(item => item.kind === 'tab' && item.url === site + path),
    ),
  )

async function select({ key }: ProcessRow): Promise<void> {
  const row = `.corv-tm-row[data-key=${key}]`
  await browser.until(`document.querySelector('${row}').scrollIntoView(), true`)
  await browser.click(row)
  // A key can overtake the click.
  await browser.until(`document.activeElement.matches('${row}')`)
}

/** The resident memory of every process, in bytes. */
function residentSizes(): Map<number, number> {
  const lines = execFileSync('ps', ['-eo', 'pid=,rss='], { encoding: 'utf8' }).trim().split('\n')
  return new Map(
    lines.map(line => line.trim().split(/\s+/).map(Number)).map(([pid, size]) => [pid!, size! * 1024]),
  )
}

test('a tab in an endless loop leads the CPU column, told apart from its twin', async () => {
  await busy.evaluate('void setTimeout(() => { for (;;); })')
  browser.press('shift+Escape')
  await browser.click('.corv-tm-head .corv-tm-cpu button')
  const { key, pid } = await rowOfTab('/busy')
  await browser.until(`document.querySelector('.corv-tm-row').dataset.key === '${key}'`)
  assert.notEqual((await rowOfTab('/calm')).pid, pid)
  // In this order the rows hold still.
  await browser.click('.corv-tm-head .corv-tm-pid button')
})

test("every process is listed with the system's own figures; frames and workers have rows", async () => {
  const otherSite = site.replace('127.0.0.1', 'localhost')
  await becomes(() => textOf('[data-kind=worker] .corv-tm-title'), `Subframe: ${otherSite} (in Host)`)
  assert.equal(await textOf('[data-kind=worker] .corv-tm-sub'), `Service worker: ${otherSite}`)
  await keepTrying('the figures of ps', async () => {
    const { rows } = await snapshot()
    const sizes = residentSizes()
    return rows.every(({ pid, memory }) => Math.abs(memory / sizes.get(pid)! - 1) < 0.1)
  })
  const { rows } = await snapshot()
  const browsers = rows.filter(({ kind }) => kind === 'browser').map(({ pid }) => pid)
  assert.ok(browsers.length === 2 && browsers.includes(browser.processId!))
  for (const kind of ['ui', 'service', 'utility'])
    assert.ok(
      rows.some(row => row.kind === kind),
      kind,
    )
})

test("the browser's own processes cannot be ended, nor any by a forged or outdated key", async () => {
  const { rows } = await snapshot()
  const refusalOf = async (key: unknown) => {
    const answer = await invoke<EndAnswer>(browser, 'taskman:end', key)
    return answer.ok || answer.error
  }
  for (const { key, kind } of rows.filter(({ kind }) => ['browser', 'ui', 'service'].includes(kind))) {
    assert.equal(await refusalOf(key), 'This process cannot be ended from the task manager.', kind)
  }
  const { pid } = await rowOfTab('/calm')
  assert.equal(await refusalOf(`p${pid}-1`), 'That process has already ended.')
  for (const key of [pid, `p${pid}`, `p${pid}-1 `]) assert.equal(await refusalOf(key), 'bad process')
  await select(rows[0]!)
  await becomes(() => textOf('.corv-tm-hint'), 'Part of the browser itself: it cannot be ended here.')
})

test('of two tabs with one title, the chosen one is ended and the other lives', async () => {
  await calm.evaluate('globalThis.isTheSame = true')
  const row = await rowOfTab('/busy')
  await select(row)
  // The list may be two seconds behind.
  await browser.until(`document.activeElement.textContent.includes('Tab: Twin')`)
  browser.press('Delete')
  await becomes(
    () => textOf('.corv-sd-confirm p'),
    'End this process? "Twin" shows an error page until you reload it.',
  )
  browser.press('Tab', 'Return')
  await becomes(() => textOf('.toast'), `Process ${row.pid} ended.`)
  await browser.findPage(encodeURIComponent(`${site}/busy`))
  await becomes(() => residentSizes().has(row.pid), false)
  assert.equal(await calm.evaluate('isTheSame'), true)
})

test("an extension's background page is named, and there again once its process was ended", async () => {
  const rowBeside = (pid?: number) =>
    keepTrying('the background page', async () =>
      (await snapshot()).rows.find(
        row =>
          row.pid !== pid &&
          row.items.some(item => item.kind === 'extension' && item.page === 'background page'),
      ),
    )
  const { key, pid } = await rowBeside()
  assert.ok((await invoke<EndAnswer>(browser, 'taskman:end', key)).ok)
  await rowBeside(pid)
})

test('a tab is put to sleep or says why not, and Enter wakes it and gives it the keyboard', async () => {
  await select(await rowOfTab('/host'))
  await becomes(() => textOf('.corv-tm-hint'), "Can't sleep: it is the tab on screen.")
  await select(await rowOfTab('/calm'))
  await browser.click('.corv-tm-actions .button')
  await becomes(() => textOf('.is-sleeping:focus .corv-tm-name'), 'Tab: TwinSleeping, 0 MB')
  assert.match(await textOf('.corv-tm-saving'), /about \d+ MB/)
  browser.press('Return')
  await browser.until(
    `document.querySelector('.tab-item').matches('.active') && !document.querySelector('dialog')`,
  )
  await rowOfTab('/calm')
  await (await browser.findPage('/calm')).until(`document.readyState === 'complete' && document.hasFocus()`)
})
