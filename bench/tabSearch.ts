import { rmSync } from 'node:fs'
import { startBrowser } from '../test/support/browser.ts'
import { profileWithTasks } from '../test/support/session.ts'
import { openSite } from '../test/support/site.ts'
import { reportTimes } from './support/figures.ts'
import { stopwatch, timeKeys } from './support/stopwatch.ts'

const TASKS = 20
const TABS_IN_TASK = 50
const AIM = 50
const WORDS = ['report', 'design', 'invoice', 'release', 'travel', 'recipe', 'manual']
/** The first of each match every tab, which is the most work. */
const QUERIES = ['page report', 'http design 3', 'project 12 travel', 'about rel', 'page about man']

const site = await openSite({})
const userDataPath = profileWithTasks(
  Array.from({ length: TASKS }, (_, task) => ({
    name: `Project ${task}`,
    tabs: Array.from({ length: TABS_IN_TASK }, (_, tab) => {
      const word = WORDS[(task + tab) % WORDS.length]
      return {
        url: `${site.address}/${word}/${task}/${tab}`,
        title: `Page ${tab} about the ${word}`,
        selected: tab === 0,
      }
    }),
  })),
  { startupTabOption: 1 },
)
const browser = await startBrowser({ userDataPath, isReady: `document.querySelector('.tab-item')` })
await (await browser.findPage('/0/0')).until('document.hasFocus()')
browser.press('ctrl+shift+f')
await browser.until(`document.activeElement.id === 'corv-ts-input' && document.hasFocus()`)
await browser.evaluate(stopwatch('#corv-ts-list'))

const times: number[] = []
for (const query of [...QUERIES, ...QUERIES]) {
  times.push(...(await timeKeys(browser, query)))
  browser.press('ctrl+a', 'BackSpace')
  await browser.until(`document.activeElement.value === '' && new Promise(requestAnimationFrame)`)
}
reportTimes(`key press to drawn rows, ${TASKS * TABS_IN_TASK} tabs`, times, AIM)

await browser.close()
site.close()
rmSync(userDataPath, { recursive: true, force: true, maxRetries: 5 })
