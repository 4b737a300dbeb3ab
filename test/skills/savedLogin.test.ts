import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import type { ReviewEntry, SkillSummary } from '../../messages/skills.ts'
import { clickButton, entries, IS_RUNNING } from '../agent/panel.ts'
import { holds, LIST, pressKey, takesClicks } from '../passwords/support.ts'
import { type Browser, keepTrying, startBrowser, type TabPage } from '../support/browser.ts'
import { invoke } from '../support/ipc.ts'
import { visit } from '../support/tabs.ts'
import { becomes } from '../support/wait.ts'
import { openShop, type Shop } from './shop.ts'
import { fillIn, showView, texts } from './views.ts'

let browser: Browser
let shop: Shop

before(async () => {
  shop = await openShop()
  browser = await startBrowser()
  await invoke(browser, 'passwordPin:create', '1234')
  const login = { domain: '127.0.0.1', username: 'ada', password: 'hunter22' }
  await invoke(browser, 'credentialStoreSetPassword', login)
})

after(async () => {
  await browser?.close()
  shop?.close()
})

/** Begins a recording at the sign-in, and presses the key for a saved login there. */
async function recordFilling(): Promise<TabPage> {
  const page = await visit(browser, `${shop.address}/club`)
  await showView(browser, 'Skills')
  await clickButton(browser, 'Record a new skill')
  await becomes(() => texts(browser, '.skill-banner strong'), ['1 step'])
  await pressKey(page)
  return page
}

/** Runs steps as a skill of their own. Gives how that ended. */
async function runOnce(steps: readonly object[]): Promise<unknown> {
  await invoke(browser, 'skills:save', { name: 'Once', steps: steps.map((step, index) => ({ step, index })) })
  const { id } = (await invoke<SkillSummary[]>(browser, 'skills:list')).at(-1) ?? {}
  shop.requests.length = 0
  const end = await invoke(browser, 'skills:run', { id, params: {} })
  await invoke(browser, 'skills:delete', id)
  return end
}

test('a sign-in with the saved login is recorded as one, and replayed', async () => {
  const page = await recordFilling()
  await holds(page, 'ada', 'hunter22', 'on')
  await page.click('[role="switch"]')
  await page.click('button')
  await page.until(`location.pathname === '/order'`)
  await clickButton(browser, 'Stop')
  await becomes(
    () => texts(browser, '.skill-review li > :first-child'),
    [`Open ${new URL(shop.address).host}/club`, 'Click "Stay"', 'Fill your saved login', 'Click "Sign in"'],
  )
  await fillIn(browser, '.agent-sub-view input[type="text"]', 'Club')
  browser.press('Return')
  await browser.until(`document.querySelector('.agent-card[aria-label="Club"]')`)
  assert.doesNotMatch(readFileSync(join(browser.userDataPath, 'skills.json'), 'utf8'), /hunter22/)

  shop.requests.length = 0
  await clickButton(browser, 'Run')
  await keepTrying('the end', async () => (await entries(browser)).includes('action: Skill "Club": done'))
  assert.deepEqual(shop.requests, ['GET /club', 'POST /order user=ada&secret=hunter22&stay=on'])
})

test('a sign-in that Enter has sent is left out where the user is signed in already', async () => {
  const page = await recordFilling()
  await holds(page, 'ada', 'hunter22', 'on')
  await page.click('#pass')
  browser.press('Return')
  await page.until(`location.pathname === '/order'`)
  await becomes(() => texts(browser, '.skill-banner strong'), ['3 steps'])
  const recorded = await invoke<ReviewEntry[]>(browser, 'skills:stopRecording')

  const open = { t: 'navigate', url: `${shop.address}/feedback` }
  const send = { t: 'click', el: { tag: 'button', text: 'Send' } }
  const steps = [open, ...recorded.slice(1).map(({ step }) => step), send]
  await runOnce(steps)
  assert.deepEqual(shop.requests, ['GET /feedback', 'GET /sent'])
})

test('a replay waits for a sign-in form that a script draws after the load', async () => {
  const steps = [
    { t: 'navigate', url: `${shop.address}/late` },
    { t: 'login' },
    { t: 'click', el: { tag: 'button', text: 'Sign in' } },
  ]
  await invoke(browser, 'skills:save', { name: 'Late', steps: steps.map(step => ({ step })) })
  shop.requests.length = 0
  await showView(browser, 'Skills')
  await browser.click('.agent-card[aria-label="Late"] button')
  await becomes(() => shop.requests, ['GET /late', 'POST /order user=ada&secret=hunter22'])
  await browser.until(`!${IS_RUNNING}`)
})

test('a login that is refused is not done, and none that has come in place of a form takes its text', async () => {
  await browser.until(`!${IS_RUNNING}`)
  const page = await visit(browser, `${shop.address}/end`)
  await page.evaluate(`document.body.innerHTML = \`<form onsubmit="fetch('/in'); told.textContent = 'Locked'; return false">
    <p id="told"></p><input name="user"><input type="password"><button>Sign in</button></form>\``)
  const enter = { t: 'key', key: 'Enter' }
  const invite = { t: 'type', el: { tag: 'input', name: 'user' }, value: 'Bo' }
  const cases = [
    [[{ t: 'login' }, { t: 'click', el: { tag: 'button', text: 'Sign in' } }], ['GET /in']],
    [[invite, enter], []],
  ] as const
  for (const [steps, requests] of cases) {
    assert.deepEqual(await runOnce(steps), { ok: true, finished: false })
    assert.deepEqual(shop.requests, requests)
  }
})

test('a replay sends the saved password beside no other name than its own, unless it confirms a change', async () => {
  await browser.until(`!${IS_RUNNING}`)
  const cases = [
    ['/club', 'ben', []],
    ['/account', 'ben', []],
    ['/account', 'Ada', ['POST /pay user=ada&secret=hunter22']],
    ['/rename', 'ben', ['POST /order user=ben&secret=hunter22']],
  ] as const
  const login = { t: 'login' }
  for (const [path, value, sent] of cases) {
    const name = { t: 'type', el: { tag: 'input', name: 'user' }, value, besidePassword: true }
    for (const filling of [
      [name, login],
      [login, name],
    ]) {
      const open = { t: 'navigate', url: `${shop.address}${path}` }
      const steps = [open, ...filling, { t: 'click', el: { tag: 'button', text: 'Sign in' } }]
      assert.deepEqual(await runOnce(steps), { ok: true, finished: sent.length > 0 })
      assert.deepEqual(shop.requests, [`GET ${path}`, ...sent])
    }
  }
})

test('a form that adds a user is not sent without a password because the sign-in beside it has one', async () => {
  const page = await visit(browser, `${shop.address}/staff`)
  await showView(browser, 'Skills')
  await clickButton(browser, 'Record a new skill')
  await becomes(() => texts(browser, '.skill-banner strong'), ['1 step'])
  await page.click('[name="user"]')
  browser.type('ben\tsesame')
  await page.until(`document.querySelector('[name="secret"]').value === 'sesame'`)
  await page.click('[name="secret"] + button')
  await page.until(`location.pathname === '/order'`)
  await becomes(() => texts(browser, '.skill-banner strong'), ['4 steps'])
  const recorded = await invoke<ReviewEntry[]>(browser, 'skills:stopRecording')
  assert.deepEqual(await runOnce(recorded.map(({ step }) => step)), { ok: true, finished: false })
  assert.deepEqual(shop.requests, ['GET /staff'])
})

test('a password that was filled in by itself is there only beside its own name, or where the user asks for it', async () => {
  const page = await visit(browser, `${shop.address}/account`)
  await holds(page, 'ada', 'hunter22')
  const rename = async (name: string, password: string) => {
    await page.click('[name="user"]')
    await page.until(`document.activeElement.name === 'user'`)
    await page.evaluate('document.activeElement.select()')
    browser.type(`${name}\t`)
    await holds(page, name, password)
  }
  await rename('ben', '')
  await rename('Ada ', 'hunter22')
  // The page writes the name out, and the user ticks a box.
  await page.evaluate(`document.querySelector('[name="user"]').value = 'shop/ada'
    document.querySelector('button').dispatchEvent(new Event('change', { bubbles: true }))`)
  await holds(page, 'shop/ada', 'hunter22')

  await rename('ben', '')
  await pressKey(page, '[name="secret"]')
  await holds(page, 'ben', 'hunter22')
  await rename('bert', 'hunter22')
})

test('what was typed before a login is left, and so saved, before it is filled in', async () => {
  await browser.until(`!${IS_RUNNING}`)
  const page = await visit(browser, `${shop.address}/end`)
  await page.evaluate(`document.body.innerHTML = \`<input name="team" onblur="fetch('/team?' + this.value)">
    <input name="user"><input type="password"><button onclick="fetch('/in')">Sign in</button>\``)
  const steps = [
    { t: 'type', el: { tag: 'input', name: 'team' }, value: 'Blue' },
    { t: 'login' },
    { t: 'click', el: { tag: 'button', text: 'Sign in' } },
  ]
  await invoke(browser, 'skills:save', { name: 'Team', steps: steps.map(step => ({ step })) })
  shop.requests.length = 0
  await showView(browser, 'Skills')
  await browser.click('.agent-card[aria-label="Team"] button')
  await becomes(() => shop.requests, ['GET /team?Blue', 'GET /in'])
  await browser.until(`!${IS_RUNNING}`)
  const saved = await invoke<SkillSummary[]>(browser, 'skills:list')
  await invoke(browser, 'skills:delete', saved.at(-1)?.id)
})

test('of several logins the replay takes the one whose name it has typed, or has the user choose', async () => {
  const saveLogin = (username: string, password: string) =>
    invoke(browser, 'credentialStoreSetPassword', { domain: '127.0.0.1', username, password })
  const chooseLast = async (page: TabPage) => {
    await page.until(takesClicks(LIST))
    browser.press('Up', 'Return')
  }
  await saveLogin('bo', 'sesame')
  const page = await recordFilling()
  await chooseLast(page)
  await holds(page, 'bo', 'sesame', 'on')
  await page.click('button')
  await page.until(`location.pathname === '/order'`)
  await clickButton(browser, 'Stop')
  await fillIn(browser, '.agent-sub-view input[type="text"]', 'Second')
  browser.press('Return')
  await browser.until(`document.querySelector('.agent-card[aria-label="Second"]')`)

  const run = async () => {
    shop.requests.length = 0
    await showView(browser, 'Skills')
    await browser.click('.agent-card[aria-label="Second"] button')
  }
  await run()
  await becomes(() => shop.requests, ['GET /club', 'POST /order user=bo&secret=sesame'])
  await browser.until(`!${IS_RUNNING}`)

  const second = { domain: '127.0.0.1', username: 'bo', password: 'sesame' }
  await invoke(browser, 'credentialStoreDeletePassword', second)
  await saveLogin('cy', 'open')
  await run()
  await keepTrying('the note', async () =>
    (await entries(browser)).some(entry => entry.startsWith('note: Several logins are saved for this site.')),
  )
  await page.click('#pass')
  await page.click('[name="user"]')
  await chooseLast(page)
  await holds(page, 'cy', 'open', 'on')
  // The next click brings the page the keyboard back.
  await browser.click('.agent-input')
  await becomes(() => shop.requests, ['GET /club', 'POST /order user=cy&secret=open'])
})

test('the list opens for a late form behind another tab too, and takes the first click', async () => {
  await browser.until(`!${IS_RUNNING}`)
  shop.requests.length = 0
  await showView(browser, 'Skills')
  await browser.click('.agent-card[aria-label="Late"] button')
  browser.press('ctrl+t')
  const page = await browser.findPage(`${shop.address}/late`)
  await page.until(`document.querySelector('${LIST}')`)
  browser.press('Escape', 'ctrl+w')
  await page.until(takesClicks(LIST))
  await page.click(LIST)
  await becomes(() => shop.requests, ['GET /late', 'POST /order user=cy&secret=open'])
})

test('a replay goes on behind the sign-in where the user is signed in already', async () => {
  await browser.until(`!${IS_RUNNING}`)
  const click = (text: string) => ({ t: 'click', el: { tag: 'button', text } })
  const open = { t: 'navigate', url: `${shop.address}/feedback` }
  const steps = [open, click('Sign in'), { t: 'login' }, click('Sign in'), click('Send')]
  await invoke(browser, 'skills:save', { name: 'Signed in', steps: steps.map(step => ({ step })) })
  shop.requests.length = 0
  await showView(browser, 'Skills')
  const button = '.agent-card[aria-label="Signed in"] button'
  await browser.until(`document.querySelector('${button}')`)
  await browser.evaluate(`document.querySelector('${button}').scrollIntoView()`)
  await browser.click(button)
  await becomes(() => shop.requests, ['GET /feedback', 'GET /sent'])
})
