import { spawn } from 'node:child_process'
import { existsSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { createInterface } from 'node:readline'
import { startWithTools } from '../test/support/agentTools.ts'
import { startChromium } from '../test/support/plainChromium.ts'
import { openSite } from '../test/support/site.ts'
import { median, report } from './support/figures.ts'

const RUNS = 5
/** What the tools wait on purpose, for the page to settle. */
const READ_PAUSES = 700
const CLICK_PAUSES = 850
const PLAYWRIGHT_MCP = resolve('test/node_modules/@playwright/mcp/cli.js')

if (!existsSync(PLAYWRIGHT_MCP)) throw new Error('Playwright MCP is missing: run "npm ci --prefix test".')

const row = (n: number) =>
  `<p>Item ${n} <a href="/item/${n}">Details of ${n}</a> <input placeholder="Amount ${n}">
    <input type="checkbox" aria-label="Gift ${n}"> <button>Add ${n}</button></p>`
const site = await openSite({ large: Array.from({ length: 1000 }, (_, n) => row(n)).join('') })
const url = `${site.address}/large`
const folder = mkdtempSync(join(tmpdir(), 'corvella-agent-'))
process.on('exit', () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }))

/** The median time of a call after a first one, and the length of its answer. */
async function measure(
  call: () => Promise<string>,
  expected: string,
): Promise<{ time: number; size: number }> {
  const answer = await call()
  if (!answer.includes(expected)) throw new Error(`An unexpected answer: ${answer.slice(0, 500)}`)
  const times: number[] = []
  for (let run = 0; run < RUNS; run++) {
    const started = performance.now()
    await call()
    times.push(performance.now() - started)
  }
  return { time: median(times), size: answer.length }
}

async function measurePlaywright() {
  const chromium = await startChromium(join(folder, 'chromium'), url)
  const server = spawn(
    process.execPath,
    [PLAYWRIGHT_MCP, '--cdp-endpoint', `http://127.0.0.1:${chromium.port}`],
    {
      cwd: folder,
      stdio: ['pipe', 'pipe', 'inherit'],
    },
  )
  const lines = createInterface(server.stdout)[Symbol.asyncIterator]()
  const write = (message: object) => server.stdin.write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`)
  let id = 0
  async function ask(method: string, params: object): Promise<{ content?: { text: string }[] }> {
    write({ id: ++id, method, params })
    for (;;) {
      const answer = JSON.parse((await lines.next()).value)
      if (answer.id === id && !answer.method) return answer.result
    }
  }
  try {
    await ask('initialize', {
      protocolVersion: '2025-06-18',
      capabilities: {},
      clientInfo: { name: 'bench', version: '1' },
    })
    write({ method: 'notifications/initialized' })
    await ask('tools/call', { name: 'browser_navigate', arguments: { url } })
    const snapshot = async () =>
      (await ask('tools/call', { name: 'browser_snapshot', arguments: {} })).content?.[0]?.text ?? ''
    return await measure(snapshot, 'Add 999')
  } finally {
    server.kill()
    await chromium.close()
  }
}

const browser = await startWithTools()
await browser.tool('navigate', { url })
const read = await measure(() => browser.tool('read_page'), '[250] ')
const click = await measure(() => browser.tool('click', { id: 4 }), 'Clicked')
await browser.close()
const playwright = await measurePlaywright()
site.close()

const readTime = read.time - READ_PAUSES
console.log(`Corvella: ${readTime.toFixed(0)} ms, ${read.size} characters (the first 250 controls)`)
console.log(`Playwright MCP: ${playwright.time.toFixed(0)} ms, ${playwright.size} characters`)
report('snapshot of 4,000 controls against Playwright MCP', readTime / playwright.time, 0.25, ' times')
report('click beyond its pauses', click.time - CLICK_PAUSES, 100, ' ms')
