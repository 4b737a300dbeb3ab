import { randomBytes } from 'node:crypto'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { idFromKey } from '../platform/extensions/ids.ts'
import { crx3, newPublisher, zip } from '../test/extensions/packages.ts'
import { openStore } from '../test/extensions/store.ts'
import { askHost } from '../test/extensions/support.ts'
import { startBrowser } from '../test/support/browser.ts'
import { report } from './support/figures.ts'
import { watchPauses } from './support/pauses.ts'

const FILES = 2000
const MEGABYTES = 50

const publisher = newPublisher()
const id = idFromKey(publisher.publicKey)
const manifest = JSON.stringify({ manifest_version: 3, name: 'Large', version: '1.0' })
const files = Array.from({ length: FILES }, (_, number) => ({
  name: `files/${number}.bin`,
  content: randomBytes((MEGABYTES * 1024 * 1024) / FILES),
}))
const store = await openStore()
store.packages.set(id, crx3(zip([{ name: 'manifest.json', content: manifest }, ...files]), [publisher]))

const folder = mkdtempSync(join(tmpdir(), 'corvella-bench-'))
const pauses = watchPauses(folder)
const browser = await startBrowser({ environment: { ...store.environment, ...pauses.environment } })
await pauses.longest(browser)

const started = performance.now()
const installing = askHost<{ ok: boolean }>(browser, 'install', id)
await browser.until(`document.querySelector('#ext-confirm') !== null`)
const checked = performance.now() - started
const whileChecking = await pauses.longest(browser)
await browser.click('#ext-confirm .primary')
const { ok } = await installing
if (!ok) throw new Error('The extension was not installed.')
const whileInstalling = await pauses.longest(browser)

console.log(
  `${MEGABYTES} MB in ${FILES} files: asked after ${checked.toFixed(0)} ms, installed after ${(performance.now() - started).toFixed(0)} ms`,
)
report('longest pause of the main process while it is checked', whileChecking, 100, ' ms')
report('and while it is installed', whileInstalling, 100, ' ms')
await browser.close()
store.close()
rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
