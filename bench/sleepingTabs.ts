import { readdirSync, readFileSync, rmSync } from 'node:fs'
import { type Browser, startBrowser } from '../test/support/browser.ts'
import { profileWithTasks } from '../test/support/session.ts'
import { openSite } from '../test/support/site.ts'
import { median, report } from './support/figures.ts'

const AWAKE = 5
const MANY = 200
const ROUNDS = 3

interface Figures {
  start: number
  program: number
  engine: number
}

const site = await openSite({})

/** The process's own share of memory, in MB; nothing for one that has just ended. */
function memoryOf(pid: string): number {
  try {
    const [, size] = /^Pss:\s+(\d+)/m.exec(readFileSync(`/proc/${pid}/smaps_rollup`, 'utf8')) ?? []
    return Number(size) / 1024
  } catch {
    return 0
  }
}

function parentOf(pid: string): string | undefined {
  try {
    return /^PPid:\s+(\d+)/m.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))?.[1]
  } catch {
    return undefined
  }
}

function descendantsOf(pid: string): string[] {
  const processes = readdirSync('/proc').filter(name => /^\d+$/.test(name))
  const children = processes.filter(each => parentOf(each) === pid)
  return children.flatMap(child => [child, ...descendantsOf(child)])
}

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
  const engine = descendantsOf(program).reduce((sum, pid) => sum + memoryOf(pid), 0)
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
