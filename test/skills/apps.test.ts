import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { removeFolder } from '../../main/util/removeFolder.ts'
import type { ReviewEntry, SkillStep, SkillSummary } from '../../messages/skills.ts'
import type { PickedPart } from '../../messages/watchers.ts'
import { clickButton, entries } from '../agent/panel.ts'
import { APPROVAL, answerApproval, callTool, profileWithBridge } from '../support/bridge.ts'
import { keepTrying } from '../support/browser.ts'
import { invoke } from '../support/ipc.ts'
import { visit } from '../support/tabs.ts'
import { type BrowserWithPort, connectPlaywright, startWithTabsPort } from '../support/tabsPort.ts'
import { becomes } from '../support/wait.ts'
import { openShop, type Shop } from './shop.ts'
import { openSecondWindow, showView, texts } from './views.ts'

let browser: BrowserWithPort
let app: Client
let shop: Shop
let host: string

const run = (name: string, params_json = '') => callTool(app, 'run_skill', { name, params_json })

before(async () => {
  shop = await openShop()
  host = new URL(shop.address).host
  const search: SkillStep[] = [
    { t: 'navigate', url: `${shop.address}/` },
    { t: 'type', el: { tag: 'input', name: 'q' }, param: 'Item' },
    { t: 'key', key: 'Enter' },
  ]
  const huge: SkillStep[] = [
    { t: 'navigate', url: `${shop.address}/search` },
    { t: 'select', el: { tag: 'select', name: 'size' }, value: 'Huge' },
    { t: 'click', el: { tag: 'button', text: 'Buy' } },
  ]
  const skills = [
    { id: 'a', name: 'Search', steps: search, unattended: true },
    { id: 'b', name: 'Huge', steps: huge, unattended: true },
    { id: 'c', name: 'Mine', steps: search.slice(0, 1), unattended: false },
  ]
  const userDataPath = await profileWithBridge()
  writeFileSync(join(userDataPath, 'skills.json'), JSON.stringify(skills))
  browser = await startWithTabsPort({
    userDataPath,
    settings: { bridgeAlwaysAllow: true, agentEngine: 'api' },
  })
  app = await browser.connect()
})

after(async () => {
  await app?.close()
  await browser?.close()
  shop?.close()
  if (browser) removeFolder(browser.userDataPath)
})

test('an app lists the skills, and runs one that may run unattended', async () => {
  assert.deepEqual((await callTool(app, 'list_skills')).split('\n'), [
    '- Search',
    '  needs: Item',
    `  steps: Open ${host} / Type your "Item" in "q" / Press Enter`,
    '- Huge',
    `  steps: Open ${host}/search / Choose "Huge" in "size" / Click "Buy"`,
    '- Mine (runs only while the user watches: run_skill will refuse it)',
    `  steps: Open ${host}`,
  ])
  assert.equal(await run(' sEARCH ', '{"Item": 42}'), 'Skill "Search" finished all 3 steps.')
  assert.deepEqual(shop.requests, ['GET /', 'GET /search?q=42'])
})

test('each refusal has its sentence, and runs no step', async () => {
  const cases: [name: string, json: string, sentence: RegExp][] = [
    ['Nope', '', /^Failed: .*No skill named "Nope"\. Use list_skills\.$/],
    ['Mine', '', /^Failed: .*The skill "Mine" may only run while the user watches\./],
    ['Search', '{}', /^Failed: .*This skill needs values for: Item\. Pass them in params_json\.$/],
    ['Search', '{Item', /^Failed: .*params_json is not valid JSON\.$/],
    ['Search', '["a"]', /^Failed: .*params_json must be a JSON object\.$/],
  ]
  for (const [name, json, sentence] of cases) assert.match(await run(name, json), sentence)
  assert.equal(shop.requests.length, 2)
})

test('while the user records, an app runs no skill and its clicks are no steps', async () => {
  await invoke(browser, 'skills:startRecording')
  assert.match(await run('Huge'), /The user is recording a skill/)
  await callTool(app, 'read_page')
  await callTool(app, 'click', { id: 1 })
  assert.ok(shop.requests.includes('GET /add?pot'))
  assert.equal((await invoke<unknown[]>(browser, 'skills:stopRecording')).length, 1)
})

test('what the user does beside a program is recorded, and nothing that the program does', async () => {
  const page = await visit(browser, `${shop.address}/feedback`)
  const playwright = await connectPlaywright(browser.host)
  const driven = playwright.contexts()[0]!.pages()[0]!
  await invoke(browser, 'skills:startRecording')
  await callTool(app, 'read_page')
  await callTool(app, 'type_text', { id: 2, text: 'Ada' })
  await page.click('[aria-label="Remark"]')
  const typing = driven.getByLabel('Name').pressSequentially(' Lovelace, Countess of Lovelace')
  browser.type('Fine')
  await page.until(`document.querySelector('input').value === 'Fine'`)
  for (let click = 0; click < 4; click++) await page.click('button')
  await typing
  await driven.getByText('Send').click()
  await page.click('button')
  await playwright.close()
  const entries = await invoke<ReviewEntry[]>(browser, 'skills:stopRecording')
  // Quick clicks are one step.
  const done = entries.flatMap(({ label, step }) =>
    Array('clicks' in step ? step.clicks : 1).fill(label.replace(/, \d times quickly/, '')),
  )
  assert.deepEqual(done, [
    `Open ${host}/feedback`,
    'Type "Fine" in "Remark"',
    ...Array(5).fill('Click "Send"'),
  ])
})

test("an app's click picks no part of the page for the user", async () => {
  const page = await browser.findPage('/feedback')
  shop.requests.length = 0
  const picked = invoke<PickedPart>(browser, 'watchers:pick')
  await page.until(`document.querySelectorAll(':popover-open').length === 2`)
  await callTool(app, 'click', { id: 3 })
  await becomes(() => shop.requests, ['GET /sent'])
  await page.click('[aria-label="Name"]')
  assert.match((await picked).selector, /input/)
})

test('a failed run lists what remains, and a stopped one fails', async () => {
  assert.deepEqual((await run('Huge')).split('\n').slice(0, -1), [
    'Skill "Huge" stopped at step 2 of 3: the option "Huge" is not in "size".',
    'Remaining steps:',
    '2. Choose "Huge" in "size"',
    '3. Click "Buy"',
  ])
  const release = shop.hold('/')
  const answer = run('Search', '{"Item": "cup"}')
  await browser.click('#agent-button')
  await clickButton(browser, 'Stop')
  assert.match(await answer, /^Failed: .*Stopped by the user\.$/)
  release()
})

test('an app hears what the user has declined, also once they have silenced the page', async () => {
  const steps = ['Delete', 'Pay'].map(text => ({ step: { t: 'click', el: { tag: 'button', text } } }))
  await invoke(browser, 'skills:save', { name: 'Delete', steps, unattended: true })
  const page = await visit(browser, `${shop.address}/end`)
  await page.evaluate(`document.body.innerHTML = \`
    <button onclick="confirm('Delete it?') && fetch('/deleted')">Delete</button><button onclick="fetch('/paid')">Pay</button>\``)
  shop.requests.length = 0
  const declined =
    /^Skill "Delete" stopped at step 1 of 2: the user declined .*<untrusted_data .*\nDelete it\?\n/s
  for (const clicks of [['.dialog-buttons button'], ['input', '.dialog-buttons button'], []]) {
    const answer = run('Delete')
    for (const selector of clicks) await browser.click(`.page-dialog ${selector}`)
    assert.match(await answer, declined)
  }
  assert.deepEqual(shop.requests, [])
  const saved = await invoke<SkillSummary[]>(browser, 'skills:list')
  await invoke(browser, 'skills:delete', saved.find(({ name }) => name === 'Delete')?.id)
})

test('an app hears what the page says and asks at the end, as a text of strangers', async () => {
  const steps = ['Check', 'Send'].map(text => ({ step: { t: 'click', el: { tag: 'button', text } } }))
  await invoke(browser, 'skills:save', { name: 'Send', steps, unattended: true })
  const page = await visit(browser, `${shop.address}/end`)
  await page.evaluate(`document.body.innerHTML = \`
    <button>Check</button><button onclick="alert('Not sent'); this.nextElementSibling.open = true">Send</button>
    <dialog>May is locked. <button>OK</button></dialog>\``)
  const runAndClose = async (...selectors: string[]) => {
    const answer = run('Send')
    for (const selector of selectors) await browser.click(`.page-dialog ${selector}`)
    return answer
  }
  assert.match(
    await runAndClose('.primary'),
    /^Skill "Send" ran all 2 steps\. Whether they have worked, see by what the page says:\n<untrusted_data .*>\nNot sent\nMay is locked\. OK\n<\/untrusted_data>$/,
  )
  await page.evaluate(
    `document.querySelector('dialog').innerHTML = 'Unlock it? <button>Yes</button> <button>No</button>'`,
  )
  const asked =
    /^Skill "Send" stopped .* the page asks:\n<untrusted_data .*>\nNot sent\nUnlock it\? Yes No\n<\/untrusted_data>\n/
  // The last time, the user has silenced the page.
  for (const selectors of [['input', '.primary'], []]) {
    await page.evaluate(`document.querySelector('dialog').open = false`)
    assert.match(await runAndClose(...selectors), asked)
  }

  await page.evaluate(`document.body.innerHTML = \`<button>Check</button>
    <button onclick="const other = window.open('/other'); setTimeout(() => other.alert('May is full'), 1000)">Send</button>\``)
  assert.match(await runAndClose('.primary'), /^Skill "Send" ran .*>\nMay is full\n</s)
  browser.press('ctrl+w')
  await page.until('document.hasFocus()')
  const saved = await invoke<SkillSummary[]>(browser, 'skills:list')
  await invoke(browser, 'skills:delete', saved.find(({ name }) => name === 'Send')?.id)
})

test("no skill starts when its app would not hear of the end, and the user's time is none of the page's", async () => {
  const page = await visit(browser, `${shop.address}/end`)
  await page.evaluate(`document.body.innerHTML = \`
    <select name="size" onchange="confirm('Really huge?')"><option>Small<option>Huge</select><button onclick="fetch('/bought')">Buy</button>\``)
  const steps = [
    { t: 'select', el: { tag: 'select', name: 'size' }, value: 'Huge' },
    { t: 'click', el: { tag: 'button', text: 'Buy' } },
  ]
  await invoke(browser, 'skills:save', {
    name: 'Buy',
    steps: steps.map(step => ({ step })),
    unattended: true,
  })
  await invoke(browser, 'agent:forgetBridgeApprovals')
  shop.requests.length = 0
  const early = run('Buy')
  await browser.until(APPROVAL)
  await sleep(16_000)
  await answerApproval(browser, 'Always allow')
  assert.match(await early, /^Failed: The skill was not started/)

  const late = run('Buy')
  await browser.until(`document.querySelector('.page-dialog')`)
  await sleep(16_000)
  assert.deepEqual(shop.requests, [])
  await browser.click('.page-dialog .primary')
  assert.equal(await late, 'Skill "Buy" finished all 2 steps.')
  assert.deepEqual(shop.requests, ['GET /bought'])
  const saved = await invoke<SkillSummary[]>(browser, 'skills:list')
  await invoke(browser, 'skills:delete', saved.find(({ name }) => name === 'Buy')?.id)
})

test("a skill that outlasts its app's request goes on, and is not run twice", async () => {
  const page = await visit(browser, `${shop.address}/end`)
  await page.evaluate(`document.body.innerHTML = \`
    <button onclick="fetch('/built'); let left = 52
      const timer = setInterval(() => { go.disabled = --left > 0; time.textContent = left; if (!left) clearInterval(timer) }, 1000)">Build</button>
    <button id="go" disabled onclick="fetch('/released')">Release</button><p id="time"></p>\``)
  const steps = ['Build', 'Release'].map(text => ({ step: { t: 'click', el: { tag: 'button', text } } }))
  await invoke(browser, 'skills:save', { name: 'Release', steps, unattended: true })
  shop.requests.length = 0
  assert.match(await run('Release'), /^Skill "Release" still runs, at step 2 of 2\. /)
  assert.match(await run('Release'), /^Failed: .*already working/)
  await becomes(() => shop.requests, ['GET /built', 'GET /released'])
  const saved = () => invoke<SkillSummary[]>(browser, 'skills:list').then(all => all.at(-1))
  await becomes(async () => (await saved())?.lastResult, 'ok')
  await invoke(browser, 'skills:delete', (await saved())?.id)
})

test('Rename, Delete and Private mode work by keyboard and show in another window', async () => {
  await showView(browser, 'Skills')
  const second = await openSecondWindow(browser)
  await showView(second, 'Skills')
  const names = () => texts(browser, '.agent-card-top strong')
  await second.evaluate(
    `(globalThis.box = document.querySelector('[data-id="c"] [type="checkbox"]')).focus()`,
  )
  browser.press('Return', 'space')
  await second.until('!box.isConnected')
  const [, , mine] = await invoke<SkillSummary[]>(second, 'skills:list')
  assert.ok(mine?.unattended, 'Enter has not run the skill')
  await second.evaluate(`document.querySelector('[data-id="c"] .agent-primary').focus()`)
  browser.press('Tab', 'Return')
  await second.until(`document.activeElement.value === 'Mine'`)
  browser.type('Ours')
  browser.press('Return')
  await becomes(names, ['Search', 'Huge', 'Ours'])
  await second.until(`document.activeElement.closest('[aria-label="Ours"]')`)
  browser.press('Tab', 'Return')
  await second.until(`document.activeElement.matches('.agent-question .danger')`)
  browser.press('Return')
  await becomes(names, ['Search', 'Huge'])

  await second.click('.agent-header button[title^="Private mode"]')
  await becomes(() => texts(browser, '.agent-private-chip'), ['Private'])
  await keepTrying('the note', async () =>
    /Private mode is on\..* Pick "Ollama/.test((await entries(second)).join()),
  )
  browser.press('space')
  await becomes(() => texts(browser, '.agent-private-chip'), [])
})
