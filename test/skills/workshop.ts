import { mkdtempSync, readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { removeFolder } from '../../main/util/removeFolder.ts'
import type { Skill } from '../../messages/skills.ts'
import { clickButton, entries } from '../agent/panel.ts'
import { type Browser, keepTrying, startBrowser, type TabPage } from '../support/browser.ts'
import { blocksOf, CLAUDE_KEY, type Claude, startClaude } from '../support/claude.ts'
import { invoke } from '../support/ipc.ts'
import { visit } from '../support/tabs.ts'
import { becomes } from '../support/wait.ts'
import { openShop, type Shop } from './shop.ts'
import { fillIn, showView, texts } from './views.ts'

export const userDataPath = mkdtempSync(join(tmpdir(), 'corvella-skills-'))
export const file = join(userDataPath, 'skills.json')
export let browser: Browser
export let claude: Claude
export let shop: Shop
export let host: string

export const stored = (): Skill[] => JSON.parse(readFileSync(file, 'utf8'))
export const reviewed = () => texts(browser, '.skill-review li > :first-child')
export const counts = (count: number) =>
  becomes(() => texts(browser, '.skill-banner strong'), [`${count} steps`])
export const lastTask = () => blocksOf(claude.requests.at(-1)?.body.messages.at(-1)?.content)[0]?.text ?? ''
export const says = (entry: string) => keepTrying(entry, async () => (await entries(browser)).includes(entry))

export async function start(): Promise<void> {
  browser = await startBrowser({
    userDataPath,
    settings: { agentEngine: 'api', startupTabOption: 3, passwordManager: { name: 'none' } },
    environment: { ANTHROPIC_BASE_URL: claude.address },
  })
  await invoke(browser, 'agent:setKey', CLAUDE_KEY)
}

export async function typeInto(page: TabPage, selector: string, text: string): Promise<void> {
  await page.click(selector)
  await page.until(`document.activeElement.matches('${selector}') && document.hasFocus()`)
  browser.type(text)
}

export async function beginRecording(
  path: string,
  before?: (page: TabPage) => Promise<void>,
): Promise<TabPage> {
  const page = await visit(browser, shop.address + path)
  await before?.(page)
  await showView(browser, 'Skills')
  await clickButton(browser, 'Record a new skill')
  await becomes(() => texts(browser, '.skill-banner strong'), ['1 step'])
  return page
}

export async function saveAs(name: string): Promise<void> {
  await fillIn(browser, '.agent-sub-view input[type="text"]', name)
  browser.press('Return')
  await browser.until(`document.querySelector('.agent-card[aria-label="${name}"]')`)
}

/** Ends the recording of a skill that asks for its one text at each run. */
export async function saveAsking(name: string): Promise<void> {
  await clickButton(browser, 'Stop')
  await browser.click('.skill-ask input')
  await saveAs(name)
}

/** Saves the skill "Return": its page asks "Sure?" before it goes on. */
export async function saveReturn(): Promise<void> {
  const steps = [
    { t: 'navigate', url: `${shop.address}/return` },
    { t: 'click', el: { tag: 'button', text: 'Return' } },
    { t: 'type', el: { tag: 'input', aria: 'Remark' }, value: 'Broken' },
  ]
  await invoke(browser, 'skills:save', { name: 'Return', steps: steps.map(step => ({ step })) })
}

/** Runs a skill from its card, in a new conversation. */
export async function run(name: string, values: Record<string, string>): Promise<void> {
  const card = `.agent-card[aria-label="${name}"]`
  await showView(browser, 'Skills')
  await clickButton(browser, 'New conversation')
  await browser.until(`document.querySelector('${card}')`)
  for (const [param, text] of Object.entries(values))
    await fillIn(browser, `${card} [placeholder="${param}"]`, text)
  shop.requests.length = 0
  await browser.evaluate(`document.querySelector('${card}').scrollIntoView()`)
  await browser.click(`${card} .agent-primary`)
}

export async function openWorkshop(): Promise<void> {
  ;[claude, shop] = await Promise.all([startClaude(), openShop()])
  host = new URL(shop.address).host
  await start()
}

export async function closeWorkshop(): Promise<void> {
  await browser?.close()
  claude?.close()
  shop?.close()
  removeFolder(userDataPath)
}
