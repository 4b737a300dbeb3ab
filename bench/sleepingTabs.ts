import { rmSync } from 'node:fs'
import { type Browser, startBrowser } from '../test/support/browser.ts'
import { profileWithTasks } from '../test/support/session.ts'
import { openSite } from '../test/support/site.ts'
import { median, report } from './support/figures.ts'
import { memoryBelow, memoryOf } from './support/processes.ts'

const AWAKE = 5
const MANY = 200
const ROUNDS = 3

interface Figures {
  start: number
  program: number
  engine: number
}

const site = await openSite({})

async function wake(browser: Browser): Promise<void> {
  browser.press('shift+alt+ctrl+1')
  for (let tab = 1; tab <= AWAKE; tab++) {
    browser.press(`ctrl+${tab}`)
    await (await browser.findPage(`/page${tab}`)).until(`document.readyState === 'complete'`)
  }
}

async function measure(count: number): Promise<Figures> {
  const tabs = Array.from({ length: count }, (_, index) => ({
    url: `${site.address}/page${index + 1}`,
    title: `Page ${index + 1}`,
  }))
  const profile = profileWithTasks([{ name: 'Tabs', tabs }])
  const started = performance.now()
  const browser = await startBrowser({ userDataPath: profile })
  const start = performance.now() - started
  await wake(browser)
  const program = String(browser.processId)
  const engine = memoryBelow(program)
  const figures = { start, program: memoryOf(program), engine }
  await browser.close()
  rmSync(profile, { recursive: true, force: true, maxRetries: 5 })
  return figures
}

const few: Figures[] = []
const many: Figures[] = []
// The first start finds nothing in the system's caches.
await measure(AWAKE)
for (let round = 0; round < ROUNDS; round++) {
  few.push(await measure(AWAKE))
  many.push(await measure(MANY))
}
site.close()

const medianOf = (rounds: readonly Figures[], key: keyof Figures) => median(rounds.map(round => round[key]))
const added = (key: keyof Figures) => medianOf(many, key) - medianOf(few, key)
const asleep = MANY - AWAKE
report(
  `start with ${MANY} tabs against ${AWAKE}`,
  medianOf(many, 'start') / medianOf(few, 'start'),
  1.1,
  ' times',
)
report(`memory beyond the engine, ${asleep} of ${MANY} tabs asleep`, medianOf(many, 'program'), 150, ' MB')
report('a sleeping tab, in program and engine', (added('program') + added('engine')) / asleep, 0.25, ' MB')
