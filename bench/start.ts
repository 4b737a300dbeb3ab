import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { keepTrying, startBrowser, untilKeysArrive } from '../test/support/browser.ts'
import { startChromium } from '../test/support/plainChromium.ts'
import { compareWithChromium } from './support/figures.ts'

const RUNS = 9
const AIM = 1.4
const FIELD = 'data:text/html,<input autofocus>'

const folder = mkdtempSync(join(tmpdir(), 'corvella-start-'))
process.on('exit', () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }))

async function timeCorvella(): Promise<number> {
  const started = performance.now()
  const browser = await startBrowser({ userDataPath: join(folder, 'corvella') })
  const time = performance.now() - started
  await browser.close()
  return time
}

async function timeChromium(): Promise<number> {
  const started = performance.now()
  const chromium = await startChromium(join(folder, 'chromium'), FIELD)
  await keepTrying('the focus', () =>
    chromium.evaluate<boolean>(`document.hasFocus() && document.activeElement?.localName === 'input'`),
  )
  await untilKeysArrive(chromium.evaluate)
  const time = performance.now() - started
  await chromium.close()
  return time
}

await compareWithChromium('start', { runs: RUNS, aim: AIM }, timeCorvella, timeChromium)
