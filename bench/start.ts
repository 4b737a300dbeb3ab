import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { keepTrying, startBrowser } from '../test/support/browser.ts'
import { startChromium } from '../test/support/plainChromium.ts'
import { median, report } from './support/figures.ts'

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
  const time = performance.now() - started
  await chromium.close()
  return time
}

// The first start makes the profile.
await timeCorvella()
await timeChromium()
const corvella: number[] = []
const chromium: number[] = []
for (let run = 0; run < RUNS; run++) {
  corvella.push(await timeCorvella())
  chromium.push(await timeChromium())
}
console.log(
  `Corvella ${median(corvella).toFixed(0)} ms, Chromium ${median(chromium).toFixed(0)} ms (medians)`,
)
report('start against Chromium', median(corvella) / median(chromium), AIM, ' times')
