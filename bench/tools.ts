import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { devPortList, watchDevServers } from '../main/tools/devServers.ts'
import { startBrowser } from '../test/support/browser.ts'
import { answerSaveDialog } from '../test/support/fileChooser.ts'
import { pressButton, says, takeScreenshot } from '../test/tools/dialog.ts'
import { report } from './support/figures.ts'
import { watchPauses } from './support/pauses.ts'

const PHOTOGRAPHS = 8

const ports = devPortList(undefined)
const started = performance.now()
const found = await watchDevServers(() => ports).find(true)
report(`probe of ${ports.length} ports, ${found.length} listening`, performance.now() - started, 500, ' ms')

const folder = mkdtempSync(join(tmpdir(), 'corvella-bench-'))
const page = join(folder, 'page.html')
// Blurred noise packs about as badly as a photograph does.
const noise = { type: 'gaussian', mean: 128, sigma: 60 } as const
const pictures = Array.from({ length: PHOTOGRAPHS }, async (_, number) => {
  const grain = sharp({ create: { width: 1200, height: 800, channels: 3, background: 'grey', noise } })
  await grain
    .blur(2)
    .jpeg()
    .toFile(join(folder, `${number}.jpg`))
  return `<p><img src="${number}.jpg">`
})
writeFileSync(page, (await Promise.all(pictures)).join(''))

const pauses = watchPauses(folder)
const browser = await startBrowser({ environment: pauses.environment })
await browser.launchAgain(page)
await (await browser.findPage('page.html')).until(`document.readyState === 'complete' && document.hasFocus()`)
await pauses.longest(browser)

await takeScreenshot(browser, 'Full page')
await pressButton(browser, 'Save PNG')
await answerSaveDialog(browser, join(folder, 'page.png'))
await says(browser, 'Saved to')
await pressButton(browser, 'Send to Claude Code')
await says(browser, 'Sent to Claude Code inbox')
const megabytes = (readFileSync(join(folder, 'page.png')).length / 2 ** 20).toFixed(1)
report(
  `longest pause of the main process for a page of ${megabytes} MB`,
  await pauses.longest(browser),
  100,
  ' ms',
)
await browser.close()
rmSync(folder, { recursive: true })
