import assert from 'node:assert/strict'
import { readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { after, afterEach, before, test } from 'node:test'
import sharp from 'sharp'
import { type Browser, keepTrying, startBrowser } from '../support/browser.ts'
import { blocksOf, CLAUDE_KEY, type Claude, refuse, sendEvent, startClaude } from '../support/claude.ts'
import type { Turn } from '../support/modelPlan.ts'
import { IS_EDITING, visit } from '../support/tabs.ts'
import { becomes } from '../support/wait.ts'
import { clickButton, entries, IN_COMPOSER, IS_RUNNING, runTask, sendTask, watchTask } from './panel.ts'
import { openShop, SHOP_ANSWER, type Shop, shopping } from './shop.ts'

let browser: Browser
let claude: Claude
let shop: Shop

const STOPPED = 'note: Stopped. Send a message to carry on.'
const SETTINGS = `document.querySelector('.agent-key-form').checkVisibility()`
const KEY_FIELD = `document.activeElement?.type === 'password'`
const lastMessages = () => claude.requests.at(-1)!.body.messages
const shows = (entry: string) => keepTrying(entry, async () => (await entries(browser)).includes(entry))

async function saveKey(key: string): Promise<void> {
  await browser.click('.agent-key-form input[type="password"]')
  await browser.until(KEY_FIELD)
  browser.type(key)
  browser.press('Return')
  await browser.until(IN_COMPOSER)
}

before(async () => {
  ;[claude, shop] = await Promise.all([startClaude(), openShop()])
  browser = await startBrowser({
    settings: { agentEngine: 'api' },
    environment: { ANTHROPIC_BASE_URL: claude.address },
  })
})

afterEach(() => assert.deepEqual(claude.rejections, []))

after(async () => {
  await browser?.close()
  claude?.close()
  shop?.close()
})

test('without a key the task waits in the box, or for "Try again"; a wrong key is refused and shown nowhere', async () => {
  await browser.click('#ntp-agent-input')
  await browser.until(`document.activeElement.id === 'ntp-agent-input'`)
  browser.type('buy a teapot')
  browser.press('Return')
  await browser.until(`document.querySelector('.agent-input')?.value === 'buy a teapot'`)
  await browser.until(IN_COMPOSER)
  browser.press('Return')
  await shows('error: No API key is saved. Save one in Agent settings, or pick another engine there.')
  await saveKey('a-wrong-dummy-key')
  const shown = await watchTask(browser, () => clickButton(browser, 'Try again'))
  assert.deepEqual(shown, ['error: The API key was rejected. Check it and save it again.'])
  assert.doesNotMatch(await browser.evaluate('document.body.textContent'), /wrong-dummy/)

  await clickButton(browser, 'Open Agent settings')
  await saveKey(CLAUDE_KEY)
  const file = join(browser.userDataPath, 'agentKey')
  assert.equal(statSync(file).mode & 0o777, 0o600)
  assert.doesNotMatch(readFileSync(file, 'utf8'), /dummy/)
})

test('"Try again" runs the task, which shops from an empty tab; the next task goes on from there', async () => {
  claude.plan = shopping(shop)
  assert.deepEqual(await watchTask(browser, () => clickButton(browser, 'Try again')), [
    'thinking: I open the shop.',
    `action: Opening ${shop.address}`,
    'action: Reading the page',
    'action: Typing "teapot" and pressing Enter',
    'action: Reading the page',
    'action: Choosing "large"',
    'action: Clicking element 2',
    'action: Reading the page',
    'action: Going back',
    'action: Taking a screenshot',
    `assistant: ${SHOP_ANSWER}`,
  ])
  assert.deepEqual(shop.orders, ['teapot Large'])
  assert.ok(await browser.evaluate(IN_COMPOSER.replace("'.agent-input'", "'.agent-panel *'")))

  const { headers, body } = claude.requests.at(-1)!
  const { messages, tools, system, ...fields } = body
  assert.deepEqual(fields, {
    model: 'claude-opus-5-5',
    max_tokens: 64000,
    thinking: { type: 'adaptive', display: 'summarized' },
    output_config: { effort: 'high' },
    cache_control: { type: 'ephemeral' },
    fallbacks: 'default',
    stream: true,
  })
  assert.equal(headers['anthropic-beta'], 'server-side-fallback-2026-07-01')
  assert.equal(tools.length, 11)
  const [picture] = blocksOf(blocksOf(messages.at(-1)?.content).at(-1)?.content)
  assert.equal((await sharp(Buffer.from(picture!.source!.data, 'base64')).metadata()).format, 'jpeg')

  await clickButton(browser, 'Agent settings')
  await browser.until(SETTINGS)
  claude.plan = [{ text: 'Yes.' }]
  assert.deepEqual(await runTask(browser, 'done?'), ['assistant: Yes.'])
  assert.equal(await browser.evaluate(SETTINGS), false)
  assert.equal(lastMessages().length, messages.length + 2)
  assert.equal(
    lastMessages().at(-1)?.content,
    `Current tab: Results (${shop.address}/search?q=teapot)\n\ndone?`,
  )
})

test('a task begins in the tab where it was sent, also when the user leaves that at once', async () => {
  claude.plan = [{ text: 'Seen.' }]
  await watchTask(browser, () =>
    browser.evaluate(`{
      corvellaWindow.endpoint.invoke('agent:run', { text: 'look \\ud83e' })
      document.getElementById('add-tab-button').click()
    }`),
  )
  browser.press('ctrl+w')
  assert.match(String(lastMessages().at(-1)?.content), /^Current tab: Results /)
})

test('a stop in the stream or between tools gives one note and leaves a valid conversation', async () => {
  const stopAt = (entry: string) =>
    watchTask(browser, async () => {
      await sendTask(browser, 'go')
      await shows(entry)
      browser.press('Return')
    })
  claude.plan = [{ text: 'Half a sen', hangs: true }]
  assert.deepEqual(await stopAt('assistant: Half a sen'), ['assistant: Half a sen', STOPPED])

  claude.plan = [{ calls: [['wait', { seconds: 10 }], ['go_back']] }]
  assert.deepEqual(await stopAt('action: Waiting'), ['action: Waiting', STOPPED])

  await runTask(browser)
  const results = blocksOf(lastMessages().at(-2)?.content).map(({ content }) => content)
  assert.deepEqual(results, ['Stopped by the user.', 'Stopped by the user.'])
  assert.doesNotMatch(JSON.stringify(lastMessages()), /Half a sen/)
})

test('each failure has its sentence, and none spoils the conversation', async () => {
  const status = (code: number): Turn => ({ raw: response => refuse(response, code, 'No.') })
  const inStream =
    (message?: string): Turn['raw'] =>
    response => {
      sendEvent(response, message ? 'error' : 'ping', { error: { type: 'error', message } })
      response.end()
    }
  const dropped: Turn = { raw: response => response.destroy() }
  const cases: [Turn[], string][] = [
    [
      [status(403)],
      'This API key does not have access to claude-opus-5-5. Pick another model in Agent settings.',
    ],
    [[status(429)], 'The Claude API is rate limiting this key. Wait a minute and try again.'],
    [[status(400)], 'The Claude API rejected the request.'],
    [[status(529)], 'Claude is overloaded right now. Try again in a minute.'],
    [[{ raw: inStream('Overloaded') }], 'Claude is overloaded right now. Try again in a minute.'],
    [[status(503)], 'The Claude API had a problem on its side. Try again in a minute.'],
    [[status(404)], 'The Claude API returned an error.'],
    [[dropped, dropped, dropped], 'Could not reach the Claude API. Check your internet connection.'],
    [[{ raw: inStream() }], 'Something went wrong while the agent was working.'],
    [[{ stop: 'refusal' }], 'Claude declined this request.'],
    [[{ stop: 'pause_turn' }, {}], 'Claude finished without writing an answer.'],
    [[{ stop: 'model_context_window_exceeded' }], 'Claude stopped before finishing.'],
    [
      [{ calls: [['go_back']], stop: 'max_tokens' }],
      'The response was cut off before the action finished. Try a smaller step.',
    ],
    [
      [{ stop: 'max_tokens' }],
      'The answer was cut off because it got too long. Ask for a shorter answer or send "continue".',
    ],
    [
      Array(50).fill({ calls: [['list_tabs']] }),
      'Stopped after 50 steps. Send a message to let it continue.',
    ],
  ]
  for (const [plan, sentence] of cases) {
    claude.plan = [...plan]
    assert.deepEqual(await runTask(browser), [`error: ${sentence}`])
    assert.deepEqual(claude.plan, [])
  }
  assert.equal(blocksOf(lastMessages().at(-1)?.content)[0]?.content, 'Unknown tool list_tabs')
})

test('a new conversation forgets the old one, and two quick tasks start one run', async () => {
  await clickButton(browser, 'New conversation')
  await becomes(() => entries(browser), ['note: New conversation started.'])
  claude.requests = []
  await watchTask(browser, () =>
    browser.evaluate(
      `for (const text of [' one ', 'two']) corvellaWindow.endpoint.send('agent:run', { text })`,
    ),
  )
  await runTask(browser, 'three')
  const tasks = lastMessages().flatMap(({ content }) =>
    typeof content === 'string' ? content.split('\n\n')[1] : [],
  )
  assert.deepEqual(tasks, ['one', 'three'])
})

test('a new conversation begins while the old one finishes its step, and what is sent there goes out after it', async () => {
  claude.plan = [{ calls: [['wait', { seconds: 2 }]] }]
  await sendTask(browser, 'old')
  await shows('action: Waiting')
  await clickButton(browser, 'New conversation')
  claude.plan = [{ text: 'New answer.' }]
  await sendTask(browser, 'new')
  const expected = ['note: New conversation started.', 'user: new', 'assistant: New answer.']
  await becomes(() => entries(browser), expected)
})

test('in Private mode nothing goes to Claude', async () => {
  const setPrivate = (isOn: boolean) =>
    browser.evaluate(`corvellaWindow.endpoint.invoke('agent:setPrivate', ${isOn})`)
  await setPrivate(true)
  claude.requests = []
  await sendTask(browser, 'go')
  await clickButton(browser, 'Done')
  assert.match((await entries(browser)).at(-1)!, /^error: Private mode is on: /)
  assert.deepEqual(claude.requests, [])
  await setPrivate(false)
})

test('what was said in a private tab goes to no model with a task elsewhere', async () => {
  browser.press('ctrl+shift+p')
  await browser.until(`${IS_EDITING} && document.querySelector('.tab-item.active .icon-tab-is-private')`)
  // The address bar would complete that of the front page, if the agent has left it before it was remembered.
  await visit(browser, `${shop.address}/search`)
  await runTask(browser, 'my secret')
  await runTask(browser, 'and more')
  assert.match(JSON.stringify(lastMessages()), /my secret/)
  browser.press('ctrl+w')
  await runTask(browser, 'something else')
  assert.doesNotMatch(JSON.stringify(lastMessages()), /secret|and more/)
})

test('two windows run side by side, and closing one ends its run only', async () => {
  let hasEnded = false
  claude.plan = [
    { text: 'First', hangs: true },
    {
      raw: response =>
        response.on('close', () => {
          hasEnded = true
        }),
    },
  ]
  await sendTask(browser, 'go')
  await shows('assistant: First')
  browser.press('ctrl+shift+n')
  const other = await browser.findWindow(
    `!document.querySelector('.agent-panel') && document.activeElement.id === 'tab-editor-input' && document.hasFocus()`,
  )
  browser.press('ctrl+shift+a')
  await other.until(IN_COMPOSER)
  await sendTask(browser, 'also', other)
  await becomes(() => claude.plan, [])
  assert.equal(lastMessages().length, 1)
  browser.press('ctrl+shift+w')
  await keepTrying('the end of the request', () => hasEnded)
  assert.ok(await browser.evaluate(`Boolean(${IS_RUNNING})`))
})
