import { rmSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import { startBrowser } from '../test/support/browser.ts'
import { profileWithTasks } from '../test/support/session.ts'
import { openSite } from '../test/support/site.ts'
import { median } from './support/figures.ts'

const TABS = 50
const ROUNDS = 5
/** Longer than a sample is shared. */
const PAUSE = 1100

const site = await openSite({})
// Five tabs share each title, so that titles alone do not place them.
const tabs = Array.from({ length: TABS }, (_, index) => ({
  url: `${site.address}/page${index}`,
  title: 'Page',
}))
const userDataPath = profileWithTasks([{ name: 'Tabs', tabs }])
const browser = await startBrowser({ userDataPath })
browser.press('shift+alt+ctrl+1')
browser.press('ctrl+1')
for (const [index, { url }] of tabs.entries()) {
  const page = await browser.findPage(url)
  await page.until(`document.readyState === 'complete' && document.hasFocus()`)
  await page.evaluate(`document.title = 'Page ${index % 10}'`)
  if (index < TABS - 1) browser.press('ctrl+Tab')
}

const snapshot = () =>
  browser.evaluate<{ time: number; placed: number }>(`(async () => {
    const started = performance.now()
    const { rows } = await corvellaWindow.endpoint.invoke('taskman:snapshot')
    const placed = rows.flatMap(row => row.items).filter(item => item.kind === 'tab' && item.url).length
    return { time: performance.now() - started, placed }
  })()`)

const first = await snapshot()
const later = []
for (let round = 0; round < ROUNDS; round++) {
  await sleep(PAUSE)
  later.push(await snapshot())
}
await browser.close()
site.close()
rmSync(userDataPath, { recursive: true, force: true, maxRetries: 5 })

console.log(`the first snapshot with ${TABS} tabs: ${first.time.toFixed(0)} ms, ${first.placed} placed`)
console.log(
  `a later one: ${median(later.map(({ time }) => time)).toFixed(0)} ms, ${later.at(-1)?.placed} placed`,
)
