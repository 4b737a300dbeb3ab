import assert from 'node:assert/strict'
import { existsSync, readFileSync } from 'node:fs'
import type { ServerResponse } from 'node:http'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { type Browser, freePort, startBrowser } from '../support/browser.ts'
import { MODEL_SERVER_KEY, type ModelServer, startModelServer } from '../support/modelServer.ts'
import { becomes } from '../support/wait.ts'
import { clickButton, entries, IN_COMPOSER, runTask, sendTask } from './panel.ts'
import { openShop, SHOP_ANSWER, type Shop, shopping } from './shop.ts'

let browser: Browser
let models: ModelServer
let stranger: ModelServer
let shop: Shop

const control = (name: string) => `document.querySelector('.agent-key-form [name="${name}"]')`
const says = (text: string) =>
  browser.until(`[...document.querySelectorAll('.agent-key-form [role="status"]')]
    .some(line => line.textContent === ${JSON.stringify(text)})`)

async function fill(values: Record<string, string>): Promise<void> {
  await browser.until(`${control('service')}.checkVisibility()`)
  for (const [name, value] of Object.entries(values)) {
    await browser.evaluate(`${control(name)}.value = ${JSON.stringify(value)}
      for (const type of ['input', 'change']) ${control(name)}.dispatchEvent(new Event(type))`)
  }
}

async function save(model: string): Promise<void> {
  await clickButton(browser, 'Save')
  await browser.until(IN_COMPOSER)
  assert.equal((await entries(browser)).at(-1), `note: Saved. The agent now uses ${model}.`)
}

/** The form is filled anew at each opening. */
async function openSettings(): Promise<void> {
  await browser.evaluate(`${control('model')}.value = 'unfilled'`)
  await clickButton(browser, 'Agent settings')
  await browser.until(`${control('model')}.value !== 'unfilled'`)
}

async function shopWith(extra: Parameters<typeof models.plan.unshift>): Promise<string[]> {
  shop.orders.length = 0
  models.plan = [...extra, ...shopping(shop)]
  const shown = await runTask(browser)
  assert.equal(shown.at(-1), `assistant: ${SHOP_ANSWER}`)
  assert.deepEqual(shop.orders, ['teapot Large'])
  return shown
}

before(async () => {
  ;[models, stranger, shop] = await Promise.all([startModelServer(), startModelServer(), openShop()])
  const agentOther = { baseUrl: `${models.address}/v1/` }
  browser = await startBrowser({ settings: { agentEngine: 'other', agentOther } })
})

after(async () => {
  await browser?.close()
  for (const server of [models, stranger, shop]) server?.close()
})

test("Ollama's models are listed, tested and saved", async () => {
  await browser.click('#agent-button')
  await says('2 models found, 1 can drive the browser.')
  assert.equal(await browser.evaluate(`${control('model')}.value`), 'able')

  const dead = `http://127.0.0.1:${await freePort()}`
  const cases: [Record<string, string>, string][] = [
    [{ address: dead }, `Could not reach ${dead}. Is Ollama running? Start the Ollama app.`],
    [{ address: models.address, model: 'x' }, 'Ollama is running but has no model "x". Run: ollama pull x'],
    [
      { model: 'chatty' },
      '"chatty" cannot use tools, so it cannot drive the browser. Try qwen3:8b, llama3.1 or llama3.2.',
    ],
    [{ model: 'able' }, 'Connected. able can use tools and see screenshots. Click Save to use it.'],
  ]
  for (const [values, sentence] of cases) {
    await fill(values)
    await clickButton(browser, 'Test connection')
    await says(sentence)
  }
  await save('able')
})

test('the shop task runs on Ollama, also with calls written as text', async () => {
  const shown = await shopWith([
    { text: '```json\n{"name": "scroll", "parameters": {"direction": "down"}}\n```' },
    { text: 'Now: {"name": "go_back"}' },
  ])
  assert.deepEqual(shown.slice(0, 3), [
    'action: Scrolling down',
    'assistant: Now: {"name": "go_back"}',
    'action: Going back',
  ])
  const { messages, options } = models.requests.at(-1)!.body
  assert.deepEqual(options, { num_ctx: 32768 })
  assert.equal(messages.at(-1)?.images?.length, 1)
})

test('a connection that is lost in the middle of an answer is told as that', async () => {
  const raw = (response: ServerResponse) => {
    const piece = { message: { content: 'The teapot is' }, done: false }
    response.write(`${JSON.stringify(piece)}\n`, () => response.destroy())
  }
  models.plan = [{ raw }]
  assert.deepEqual(await runTask(browser), [
    'assistant: The teapot is',
    `error: The connection to ${models.address} was lost in the middle of its answer.`,
  ])
})

test('an OpenAI-style server wants its key, which is then kept out of sight', async () => {
  await openSettings()
  await fill({ service: 'custom', address: `${models.address}/v1`, key: 'a-wrong-dummy-key', vision: 'on' })
  await clickButton(browser, 'Test connection')
  await says('The server refused the API key (401). Incorrect key: [key]')
  await fill({ key: MODEL_SERVER_KEY })
  await clickButton(browser, 'Load models')
  await says('2 models found. Click the Model box to pick one.')
  await save('able')
  assert.equal(await browser.evaluate(`${control('key')}.value`), '')
  for (const name of ['settings.json', 'agentKeyOther']) {
    assert.doesNotMatch(readFileSync(join(browser.userDataPath, name), 'utf8'), /dummy/)
  }
})

test('the shop task runs there in a new conversation, and broken arguments are corrected', async () => {
  models.requests = []
  await shopWith([{ calls: [['click', '{"id": 1']] }])
  const [first, second] = models.requests.map(({ body }) => body.messages)
  assert.equal(first?.length, 2)
  assert.deepEqual(second?.at(-1), {
    role: 'tool',
    tool_call_id: 'id_0',
    content: 'The arguments were not valid JSON. Call click again with a JSON object.',
  })
})

test('the saved key goes to no other server, and is removed when one is saved', async () => {
  await openSettings()
  assert.match(await browser.evaluate(`${control('key')}.placeholder`), /^Key saved/)
  await fill({ address: `${stranger.address}/v1` })
  assert.equal(await browser.evaluate(`${control('key')}.placeholder`), 'Paste your API key')
  await clickButton(browser, 'Load models')
  await says('The server refused the API key (401). Incorrect key: undefined')
  await save('able')
  assert.equal(existsSync(join(browser.userDataPath, 'agentKeyOther')), false)
  await runTask(browser)
  assert.deepEqual(
    stranger.requests.map(({ key }) => key),
    [undefined, undefined],
  )
})

test('Private mode lets no request go to a public address', async () => {
  // It is this computer all the same, so a request would be seen.
  const address = stranger.address.replace('127.0.0.1', '0.0.0.0')
  const refusal =
    'Private mode is on, so the AI must run on this computer or your own network (for example Ollama at http://localhost:11434). 0.0.0.0 is on the internet. Change the server, or turn Private mode off.'
  await browser.evaluate(`corvellaWindow.endpoint.invoke('agent:setPrivate', true)`)
  stranger.requests = []
  await openSettings()
  await fill({ address })
  await clickButton(browser, 'Load models')
  await says(refusal)
  await save('able')
  await sendTask(browser, 'go')
  await becomes(async () => (await entries(browser)).at(-1), `error: ${refusal}`)
  assert.deepEqual(stranger.requests, [])
})
