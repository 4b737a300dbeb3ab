import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { openWeb } from '../test/sites/support.ts'
import { startBrowser } from '../test/support/browser.ts'
import { startChromium } from '../test/support/plainChromium.ts'
import { within } from '../test/support/wait.ts'
import { compareWithChromium } from './support/figures.ts'

const RUNS = 5
const AIM = 1.5
const ID = '0123456789abcdef'

const folder = mkdtempSync(join(tmpdir(), 'corvella-app-start-'))
process.on('exit', () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }))

let onLoaded = () => {}
const web = await openWeb(({ url }) => {
  if (url === '/loaded') onLoaded()
  return `<h1>An app</h1><script>onload = () => location.pathname === '/' && fetch('/loaded')</script>`
})
const startUrl = `${web.origin('app')}/`
const userDataPath = join(folder, 'corvella')
const app = { id: ID, name: 'App', startUrl, scope: startUrl }
mkdirSync(userDataPath)
writeFileSync(join(userDataPath, 'installedApps.json'), JSON.stringify({ version: 1, apps: [app] }))

/** Until the page itself says that it has loaded. */
async function time(start: () => Promise<{ close(): Promise<void> }>): Promise<number> {
  const loaded = new Promise<void>(resolve => {
    onLoaded = resolve
  })
  const started = performance.now()
  const starting = start()
  await within('the loaded page', loaded)
  const passed = performance.now() - started
  await (await starting).close()
  return passed
}

const timeCorvella = () =>
  time(() => startBrowser({ userDataPath, args: [`--app-id=${ID}`], isReady: 'true' }))
const timeChromium = () => time(() => startChromium(join(folder, 'chromium'), `--app=${startUrl}`))

await compareWithChromium("an app's loaded page", { runs: RUNS, aim: AIM }, timeCorvella, timeChromium)
web.close()
