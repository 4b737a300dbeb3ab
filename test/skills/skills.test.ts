import assert from 'node:assert/strict'
import { mkdtempSync, readdirSync, readFileSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { removeFolder } from '../../main/util/removeFolder.ts'
import type { Skill, StepTarget } from '../../messages/skills.ts'
import { clickButton, entries, IN_COMPOSER, IS_RUNNING } from '../agent/panel.ts'
import { type Browser, keepTrying, startBrowser, type TabPage } from '../support/browser.ts'
import { blocksOf, CLAUDE_KEY, type Claude, startClaude } from '../support/claude.ts'
import { invoke } from '../support/ipc.ts'
import { openTab, showsTabs, typeAddress, visit } from '../support/tabs.ts'
import { becomes } from '../support/wait.ts'
import { openShop, type Shop } from './shop.ts'
import { fillIn, showView, texts } from './views.ts'

const userDataPath = mkdtempSync(join(tmpdir(), 'corvella-skills-'))
const file = join(userDataPath, 'skills.json')
let browser: Browser
let claude: Claude
let shop: Shop
let host: string
/** What the shop was sent while the order was recorded. */
let recorded: string[]

const stored = (): Skill[] => JSON.parse(readFileSync(file, 'utf8'))
const reviewed = () => texts(browser, '.skill-review li > :first-child')
const counts = (count: number) => becomes(() => texts(browser, '.skill-banner strong'), [`${count} steps`])
const lastTask = () => blocksOf(claude.requests.at(-1)?.body.messages.at(-1)?.content)[0]?.text ?? ''
const says = (entry: string) => keepTrying(entry, async () => (await entries(browser)).includes(entry))

async function start(): Promise<void> {
  browser = await startBrowser({
    userDataPath,
    settings: { agentEngine: 'api', startupTabOption: 3, passwordManager: { name: 'none' } },
    environment: { ANTHROPIC_BASE_URL: claude.address },
  })
  await invoke(browser, 'agent:setKey', CLAUDE_KEY)
}

async function typeInto(page: TabPage, selector: string, text: string): Promise<void> {
  await page.click(selector)
  await page.until(`document.activeElement.matches('${selector}') && document.hasFocus()`)
  browser.type(text)
}

async function beginRecording(path: string): Promise<TabPage> {
  const page = await visit(browser, shop.address + path)
  await showView(browser, 'Skills')
  await clickButton(browser, 'Record a new skill')
  await becomes(() => texts(browser, '.skill-banner strong'), ['1 step'])
  return page
}

async function saveAs(name: string): Promise<void> {
  await fillIn(browser, '.agent-sub-view input[type="text"]', name)
  browser.press('Return')
  await browser.until(`document.querySelector('.agent-card[aria-label="${name}"]')`)
}

/** Runs a skill from its card, in a new conversation. */
async function run(name: string, values: Record<string, string>): Promise<void> {
  const card = `.agent-card[aria-label="${name}"]`
  await showView(browser, 'Skills')
  await clickButton(browser, 'New conversation')
  for (const [param, text] of Object.entries(values))
    await fillIn(browser, `${card} [placeholder="${param}"]`, text)
  shop.requests.length = 0
  await browser.evaluate(`document.querySelector('${card}').scrollIntoView()`)
  await browser.click(`${card} .agent-primary`)
}

const order = () => run('Order', { Search: 'teapot' })

before(async () => {
  ;[claude, shop] = await Promise.all([startClaude(), openShop()])
  host = new URL(shop.address).host
  await start()
})

after(async () => {
  await browser?.close()
  claude?.close()
  shop?.close()
  removeFolder(userDataPath)
})

test('each action of the user becomes one step, and none of a script does', async () => {
  await showView(browser, 'Skills')
  await clickButton(browser, 'Record a new skill')
  await becomes(() => texts(browser, '.agent-refusal'), ['Open the page where the task starts first.'])

  const page = await beginRecording('/')
  await typeInto(page, 'input', 'teapot')
  browser.press('Return')
  await page.until(`document.querySelector('.decoy input').checked`)
  await page.click('li:nth-child(2) button')
  await counts(4)
  browser.press('Tab', 'Tab', 'Down')
  await counts(5)
  await page.click('label[for]')
  await page.click('[value="Courier"]')
  await counts(7)
  browser.press('Tab')
  browser.type('12242030')
  await typeInto(page, '[contenteditable]', 'Ring twice')
  await page.click('.buy')
  await page.until(`location.pathname === '/order'`)
  await typeAddress(browser, `${host}/feedback`)
  await page.until(`location.pathname === '/feedback'`)
  await typeAddress(browser, `${host}/elsewhere`)
  await page.until(`location.pathname === '/elsewhere' && document.hasFocus()`)
  browser.press('alt+Left')
  await page.until(`document.querySelector('input') !== null`)
  await typeInto(page, 'input', 'Fine')
  await page.until(`document.activeElement.value === 'Fine'`)
  await clickButton(browser, 'Stop')

  await becomes(reviewed, [
    `Open ${host}`,
    'Type "teapot" in "Search"',
    'Press Enter',
    'Click "Add"',
    'Choose "Large" in "Small Large"',
    'Click "Gift wrap"',
    'Click "Courier"',
    'Type "2030-12-24" in "Day"',
    'Type "Ring twice" in "Note"',
    'Click "Buy"',
    `Open ${host}/feedback`,
    `Open ${host}/elsewhere`,
    `Open ${host}/feedback`,
    'Type "Fine" in "Remark"',
  ])
  await keepTrying('the remark is sent', () => shop.requests.includes('GET /remark?Fine'))
  recorded = [...shop.requests]
  assert.ok(recorded.includes('POST /order size=L&gift=on&delivery=Courier&day=2030-12-24&note=Ring+twice'))
})

test('a blank name keeps the review as it was, and a value that is asked each time is not stored', async () => {
  await browser.click('.skill-ask input')
  await clickButton(browser, 'Save skill')
  await becomes(() => texts(browser, '.agent-sub-view [role="status"]'), ['Give the skill a name.'])
  await saveAs('Order')
  assert.doesNotMatch(readFileSync(file, 'utf8'), /teapot/)
  assert.equal(statSync(file).mode & 0o777, 0o600)
  await clickButton(browser, 'Run')
  await becomes(() => texts(browser, '.agent-card [role="status"]'), ['Fill in "Search" first.'])
})

test('after a restart, and zoomed, the replay sends the same requests and asks no model', async () => {
  await browser.close()
  await start()
  const page = await visit(browser, `${shop.address}/feedback`)
  const id = await browser.evaluate(`document.querySelector('.tab-item.active').dataset.tab`)
  await invoke(browser, 'callViewMethod', { id, method: 'zoomFactor', args: [1.5] })
  await page.until('devicePixelRatio === 1.5')
  await order()
  await says('action: Skill "Order": done')
  assert.equal(await page.evaluate('devicePixelRatio'), 1.5)
  await typeAddress(browser, `${shop.address}/end`)
  await becomes(() => shop.requests, [...recorded, 'GET /end'])
  assert.equal(claude.requests.length, 0)
  assert.equal(stored()[0]?.lastResult, 'ok')
})

test('new ids and a new order are followed, in the tab where the run began, while the user is elsewhere', async () => {
  shop.layout = 'renamed'
  const release = shop.hold('/search')
  await order()
  await keepTrying('the search', () => shop.requests.includes('GET /search?q=teapot'))
  await openTab(browser, `${shop.address}/account`)
  const other = await browser.findPage('/account')
  const refusal = await invoke(browser, 'skills:run', { id: stored()[0]?.id, params: { Search: 'cup' } })
  assert.deepEqual(refusal, { ok: false, error: 'The agent is already working in this window.' })
  const id = await browser.evaluate(`document.querySelector('.tab-item').dataset.tab`)
  await becomes(() => invoke(browser, 'tabs:sleep-prepare', id), { ok: false, reason: 'used by a skill' })
  await invoke(browser, 'agent:run', { text: 'meanwhile' })
  await other.until(`document.readyState === 'complete' && document.hasFocus()`)
  await browser.click('.agent-composer textarea')
  await browser.until(IN_COMPOSER)
  release()
  let typed = ''
  while (await browser.evaluate(`Boolean(${IS_RUNNING})`)) {
    await keepTrying('the next step', async () => (await entries(browser)).length > typed.length / 2 + 4)
    browser.type('ab')
    typed += 'ab'
  }
  await says('action: Skill "Order": done')
  await becomes(() => shop.requests.filter(each => each !== 'GET /account'), recorded)
  await becomes(() => browser.evaluate(`document.querySelector('.agent-composer textarea').value`), typed)
  assert.equal(await other.evaluate('document.forms[0].user.value'), '')
  assert.equal(claude.requests.length, 0)
})

test('the button of another row is not taken for the one of a row that has lost its own', async () => {
  shop.layout = 'sold out'
  claude.plan = [{ text: 'Sold out.' }]
  await order()
  await says('assistant: Sold out.')
  await says(
    'error: Step 4 did not match the page (could not find "Add" beside "cup" on the page). The agent is taking over.',
  )
  assert.match(lastTask(), /\[failed here\] 4\. Click "Add" beside "cup"\n/)
  assert.deepEqual(shop.requests, ['GET /', 'GET /search?q=teapot'])
})

test('a target that is gone hands the rest to the agent, in the tab of the run', async () => {
  shop.layout = 'unwrapped'
  claude.plan = [{ text: 'Taken over.' }]
  await order()
  await says('action: 6. Click "Gift wrap"')
  await browser.click('.tab-item:first-child')
  await says('assistant: Taken over.')
  await says(
    'error: Step 6 did not match the page (could not find "Gift wrap" on the page). The agent is taking over.',
  )
  await showsTabs(browser, 'Shop /feedback', '[Shop /search]')
  assert.match(
    lastTask(),
    /\nI was replaying my recorded skill "Order" in this tab, and step 6 failed: could not/,
  )
  assert.match(lastTask(), /\[done\] 2\. Type your "Search" in "Search" \(value: "teapot"\)\n/)
  assert.match(lastTask(), /\[failed here\] 6\. Click "Gift wrap"\n\[to do\] 7\. Click "Courier"\n/)
  assert.equal(stored()[0]?.lastResult, 'handed to agent at step 6')
})

test('Stop, and the end of its tab, end a replay without the agent', async () => {
  const asked = claude.requests.length
  const release = shop.hold('/')
  await order()
  await says(`action: 1. Open ${host}`)
  await clickButton(browser, 'Stop')
  await says('note: Stopped. Send a message to carry on.')
  await becomes(() => stored()[0]?.lastResult, 'stopped at step 1')

  await order()
  await says(`action: 1. Open ${host}`)
  browser.press('ctrl+w')
  await says('error: The skill stopped at step 1 (The tab was closed).')
  release()
  assert.equal(claude.requests.length, asked)
})

test('a password, a code and a card number are kept nowhere; a login that fills nothing fails', async () => {
  const SECRETS = /hunter2|4111222233334444|775533/
  const page = await beginRecording('/account')
  await page.click('.show')
  await typeInto(page, '[name="user"]', 'ada')
  await typeInto(page, '[name="secret"]', 'hunter2')
  browser.press('Return')
  await page.until(`location.pathname === '/pay'`)
  await typeInto(page, '[name="card_number"]', '4111222233334444')
  await typeInto(page, '[name="n"]', '775533')
  await page.click('button')
  await counts(8)
  await clickButton(browser, 'Stop')
  await becomes(reviewed, [
    `Open ${host}/account`,
    'Click "Show"',
    'Type "ada" in "User"',
    'Fill your saved login',
    'Press Enter',
    'Ask for "card_number" and type it asked each time, never saved',
    'Ask for "SMS code" and type it asked each time, never saved',
    'Click "Pay"',
  ])
  await saveAs('Pay')
  for (const name of readdirSync(userDataPath).filter(each => each.endsWith('.json')))
    assert.doesNotMatch(readFileSync(join(userDataPath, name), 'utf8'), SECRETS, name)

  claude.plan = [{ calls: [['get_console_logs']] }, { text: 'Please sign in.' }]
  await run('Pay', { card_number: '4111222233334444', 'SMS code': '775533' })
  await says('assistant: Please sign in.')
  await says('error: Step 4 did not match the page (no saved login was filled). The agent is taking over.')
  assert.deepEqual(shop.requests, ['GET /account'])
  assert.doesNotMatch(JSON.stringify([claude.requests, await entries(browser)]), SECRETS)
})

test('a code that the replay has typed is hidden from the agent that takes over', async () => {
  const steps = [
    { t: 'navigate', url: `${shop.address}/pay` },
    { t: 'type', el: { tag: 'input', name: 'n' }, sensitive: true },
    { t: 'select', el: { tag: 'button', text: 'Pay' }, value: 'Later' },
  ]
  await invoke(browser, 'skills:save', { name: 'Code', steps: steps.map(step => ({ step })) })
  claude.plan = [{ calls: [['read_page']] }, { text: 'Read.' }]
  await run('Code', { Code: '775533' })
  await says('assistant: Read.')
  assert.match(JSON.stringify(claude.requests.at(-1)), /\(filled\)/)
  assert.doesNotMatch(JSON.stringify(claude.requests.at(-1)), /775533/)
})

test('what stands in the place of an element that is gone is not taken for it', async () => {
  const page = await visit(browser, `${shop.address}/end`)
  await page.evaluate(`document.body.innerHTML = \`
    <nav><button id="delete">Delete all</button><button id="icon"><svg></svg></button></nav>
    <label><input type="radio" name="delivery" id="post">Post</label>
    <label><input type="radio" name="delivery" id="pickup">Pickup</label>
    <select id="size"><option>Small<option>Huge</select>
    <label>Country <select id="country"><option>France<option>Spain</select></label>
    <button disabled>Send</button>
    <ul><li><h3>Cup</h3>Sale<p>by Bo</p><button id="bo">Add</button><li><h3>Cup</h3><p>by Al</p><button id="al">Add</button>\``)
  await page.evaluate(readFileSync('dist/skillsPage.js', 'utf8'))
  const radio = { tag: 'input', type: 'radio', name: 'delivery', css: 'label:nth-of-type(2) > input' }
  const cases: [target: StepTarget, found: string | null][] = [
    [{ tag: 'button', css: 'nav > button:nth-of-type(1)', text: 'Save draft' }, null],
    [{ tag: 'button', css: 'nav > button:nth-of-type(1)' }, null],
    [{ tag: 'button', css: 'nav > button:nth-of-type(2)' }, 'icon'],
    [{ tag: 'select', css: 'select', text: 'Small Large' }, 'size'],
    [{ tag: 'select', label: 'Country' }, 'country'],
    [{ tag: 'select', label: 'Country France Spain' }, 'country'],
    [{ tag: 'button', text: 'Send' }, null],
    [{ tag: 'button', text: 'Add', up: '1', row: 'Cup\nby Al\nSale' }, null],
    [{ tag: 'button', text: 'Add', up: '1', row: 'Cup\nby Al' }, 'al'],
    [{ tag: 'button', text: 'Add', up: '1', row: 'Pot\nSale' }, null],
    [{ ...radio, label: 'Courier' }, null],
    [{ ...radio, label: 'Post' }, 'post'],
  ]
  for (const [target, found] of cases) {
    const locate = `corvellaSkills.locate(${JSON.stringify(target)})`
    const id = `${locate} && document.querySelector('[data-corv-skill-target]').id`
    assert.equal(await page.evaluate(id), found, JSON.stringify(target))
  }
})

test("a replay waits for what lies over its target to go, and for the answer to a page's dialog", async () => {
  const steps = [
    { t: 'navigate', url: `${shop.address}/return` },
    { t: 'click', el: { tag: 'button', text: 'Return' } },
    { t: 'type', el: { tag: 'input', aria: 'Remark' }, value: 'Broken' },
  ]
  await invoke(browser, 'skills:save', { name: 'Return', steps: steps.map(step => ({ step })) })
  await run('Return', {})
  await browser.until(`document.querySelector('.page-dialog')`)
  await browser.click('.page-dialog .primary')
  await says('action: Skill "Return": done')
  await becomes(() => shop.requests, ['GET /return', 'GET /feedback', 'GET /remark?Broken'])
})
