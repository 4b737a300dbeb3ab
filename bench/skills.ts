import { deepStrictEqual } from 'node:assert'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { SkillStep } from '../messages/skills.ts'
import { openShop } from '../test/skills/shop.ts'
import { timeOrders } from '../test/skills/withPlaywright.ts'
import { startBrowser } from '../test/support/browser.ts'
import { invoke } from '../test/support/ipc.ts'
import { startChromium } from '../test/support/plainChromium.ts'
import { median, report } from './support/figures.ts'
import { memoryBelow, memoryOf } from './support/processes.ts'

/** The first is not counted. */
const RUNS = 3
const WATCHERS = 10
const CHECKS = 50
/** For the engine to end the processes of closed pages. */
const CALM = 3000
/** What a step waits on purpose: for the page to settle, before and after, and for a scroll to end. */
const PAUSES: Record<SkillStep['t'], number> = {
  navigate: 1400,
  click: 1650,
  type: 950,
  select: 1650,
  key: 1400,
  login: 0,
}
/** For what the page makes of a text, or of several in a row. */
const AFTER_TEXTS = 1400
/** For what it may still ask at the end. */
const AT_END = 2000
/** For the answer that the shop's "Add" never reads. */
const UNREAD = 800

const shop = await openShop()
const steps: SkillStep[] = [
  { t: 'navigate', url: `${shop.address}/` },
  { t: 'type', el: { tag: 'input', ph: 'Search' }, value: 'teapot' },
  { t: 'key', key: 'Enter' },
  { t: 'click', el: { tag: 'button', text: 'Add', css: 'li:nth-of-type(2) > button' } },
  { t: 'select', el: { tag: 'select', name: 'size' }, value: 'Large' },
  { t: 'click', el: { tag: 'label', text: 'Gift wrap' } },
  { t: 'click', el: { tag: 'input', name: 'delivery', label: 'Courier' } },
  { t: 'type', el: { tag: 'input', name: 'day' }, value: '2030-12-24' },
  { t: 'type', el: { tag: 'div', aria: 'Note' }, value: 'Ring twice' },
  { t: 'click', el: { tag: 'button', text: 'Buy' } },
]
const folder = mkdtempSync(join(tmpdir(), 'corvella-skills-'))
process.on('exit', () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }))
writeFileSync(join(folder, 'skills.json'), JSON.stringify([{ id: 'order', name: 'Order', steps }]))
const watchers = Array.from({ length: WATCHERS }, (_, n) => ({
  id: `w${n}`,
  name: 'Shop',
  url: `${shop.address}/search`,
  selector: '',
  mode: 'changes',
}))
writeFileSync(join(folder, 'watchers.json'), JSON.stringify(watchers))

const browser = await startBrowser({ userDataPath: folder })
const replays: number[] = []
for (let run = 0; run < RUNS; run++) {
  const started = performance.now()
  deepStrictEqual(await invoke(browser, 'skills:run', { id: 'order', params: {} }), {
    ok: true,
    finished: true,
  })
  replays.push(performance.now() - started)
}
const sent = shop.requests.splice(0)

async function afterChecks(count: number): Promise<{ pages: number; memory: number }> {
  for (let done = 0; done < count; done += WATCHERS)
    await Promise.all(watchers.map(({ id }) => invoke(browser, 'watchers:checkNow', id)))
  deepStrictEqual(shop.requests.splice(0).length, count)
  await sleep(CALM)
  const program = String(browser.processId)
  const pages = await browser.evaluate<number>(`document.querySelectorAll('controlledframe').length`)
  return { pages, memory: memoryOf(program) + memoryBelow(program) }
}

// The first ones load the code and fill the caches.
const before = await afterChecks(WATCHERS)
const after = await afterChecks(CHECKS)
await browser.close()

const chromium = await startChromium(join(folder, 'chromium'), 'about:blank')
const scripted = await timeOrders(chromium.port, shop.address, RUNS).finally(chromium.close)
deepStrictEqual(shop.requests, sent)
shop.close()

const textsEnd = steps.filter(({ t }, index) => t === 'type' && steps[index + 1]?.t !== 'type')
const pauses = steps.reduce((sum, { t }) => sum + PAUSES[t], UNREAD + AT_END + textsEnd.length * AFTER_TEXTS)
const work = median(replays.slice(1)) - pauses
const playwright = median(scripted.slice(1))
console.log(`Corvella: ${work.toFixed(0)} ms, and ${pauses} ms of fixed pauses`)
console.log(`Playwright on plain Chromium: ${playwright.toFixed(0)} ms`)
report('replay of 10 steps without its pauses against Playwright', work / playwright, 1.5, ' times')
report(`pages left over after ${CHECKS} checks`, after.pages - before.pages, 0, '')
report(`memory after ${CHECKS} checks against before`, after.memory / before.memory, 1.1, ' times')
