import { setTimeout as sleep } from 'node:timers/promises'
import { startWithBridge } from '../test/support/bridge.ts'
import { openSite } from '../test/support/site.ts'
import { visit } from '../test/support/tabs.ts'
import { report } from './support/figures.ts'
import { busyTimeOf, descendantsOf } from './support/processes.ts'

const TABS = 10
/** The engine tidies up for a while after a page has loaded, and the launch music ends. */
const CALM = 40_000
const WATCHED = 60_000

if (process.platform === 'linux') {
  const site = await openSite({})
  const browser = await startWithBridge()
  for (let tab = 0; tab < TABS; tab++) {
    if (tab > 0) browser.press('ctrl+t')
    await visit(browser, `${site.address}/quiet${tab}`)
  }
  await sleep(CALM)

  const program = String(browser.processId)
  const engine = descendantsOf(program)
  const busyTimes = () => [[program], engine].map(pids => pids.reduce((sum, pid) => sum + busyTimeOf(pid), 0))
  const before = busyTimes()
  await sleep(WATCHED)
  const [ofProgram, ofEngine] = busyTimes().map((time, index) => (100 * (time - before[index]!)) / WATCHED)
  report(`main process at rest with ${TABS} tabs`, ofProgram!, 1, ' % of a core')
  console.log(`the engine meanwhile: ${ofEngine!.toFixed(2)} % of a core`)
  await browser.close()
  site.close()
} else console.log('The work of a process is read from Linux.')
