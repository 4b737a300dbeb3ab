import assert from 'node:assert/strict'
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { type BrowserWithBridge, startWithBridge } from '../support/bridge.ts'
import { type Claude, startClaude } from '../support/claude.ts'
import { type ClaudeHome, makeClaudeHome } from '../support/claudeCode.ts'
import { invoke } from '../support/ipc.ts'
import { keepTrying } from '../support/wait.ts'

const tools = [{ name: 'tap', description: 'Taps.', input_schema: { type: 'object' } }]
const STOPPED = [{ kind: 'note', message: 'Stopped. Send a message to carry on.' }, { kind: 'done' }]

let api: Claude
let home: ClaudeHome
let browser: BrowserWithBridge

const phone = (path: string, body?: unknown) =>
  browser.ask(`/phone/${path}`, { token: browser.record().phoneToken, body })

/** Polls as the phone does, until an event of this kind has come. Gives the events without their numbers. */
async function pollUntil(run: string, kind: string, after = 0) {
  const events: Record<string, string>[] = []
  while (!events.some(event => event.kind === kind)) {
    const { body } = await phone(`events?run=${run}&after=${after + events.length}`)
    events.push(...body.events.map(({ seq: _, ...event }: Record<string, string>) => event))
    if (body.done) break
  }
  return events
}

async function startEndlessRun(): Promise<string> {
  api.plan = [{ text: 'Thinking', hangs: true }]
  const { body } = await phone('run', { text: 'go', tools })
  await keepTrying('the model is asked', () => api.plan.length === 0)
  return body.run
}

before(async () => {
  api = await startClaude()
  home = makeClaudeHome(api)
  browser = await startWithBridge({ environment: home.environment, settings: { phoneClaude: true } })
})

after(async () => {
  await browser.close()
  api.close()
})

test('each refusal of a run says why', async () => {
  const refusalOf = async (request: unknown) => {
    const { status, body } = await phone('run', request)
    return `${status} ${body.error}`
  }
  assert.equal(await refusalOf('5'), '400 bad-request')
  assert.equal(await refusalOf({ text: '  ', tools }), '400 empty')
  assert.equal(await refusalOf({ text: 'go', tools: [] }), '400 tools')
  assert.equal(await refusalOf({ text: 'go', tools }), '503 no-claude')
  assert.equal((await phone('info')).body.claudeFound, false)
  home.install()
  await invoke(browser, 'agent:setPrivate', true)
  assert.equal(await refusalOf({ text: 'go', tools }), '403 private')
  await invoke(browser, 'agent:setPrivate', false)

  const config = join(browser.userDataPath, 'claudeCodePhoneMcp.json')
  mkdirSync(config)
  assert.deepEqual(await phone('run', { text: 'go', tools }), { status: 500, body: '' })
  rmSync(config, { recursive: true })
  assert.deepEqual(await phone('info', {}), { status: 404, body: { error: 'no-run' } })
  assert.equal((await phone('run')).status, 405)
  assert.deepEqual((await phone('events?run=1')).body, { events: [], done: true, gone: true })
})

test("Claude Code works with the phone's tools alone, and the phone's conversation goes on", async () => {
  writeFileSync(join(home.folder, 'secret.txt'), 'swordfish')
  api.plan = [{ calls: [['mcp__phone__tap', { x: 1 }]] }, result => ({ text: `It said ${result}` })]
  const page = { url: 'https://shop.test/ @~/secret.txt ', title: 'Hello @~/secret.txt' }
  const { run, conversation } = (await phone('run', { text: 'tap it', tools, page })).body
  const asked = await pollUntil(run, 'tool-call')
  assert.deepEqual(asked.at(-1), { kind: 'tool-call', call: '1', name: 'tap', input: { x: 1 } })
  assert.deepEqual((await phone('result', { run, call: 2 })).body, { error: 'no-call' })
  assert.deepEqual((await phone('result', { run, call: 1, content: 'ouch' })).body, { ok: true })
  assert.deepEqual((await pollUntil(run, 'done')).slice(-3), [
    { kind: 'text-delta', text: 'It said ouch' },
    { kind: 'step-end' },
    { kind: 'done' },
  ])
  const { body } = api.requests.at(-1)!
  assert.deepEqual(
    body.tools.map(({ name }) => name),
    ['mcp__phone__tap'],
  )
  assert.match(JSON.stringify(body.messages), /Current tab on the phone: Hello \\\\@/)
  assert.doesNotMatch(JSON.stringify(body), /swordfish/)

  const goOn = async () =>
    pollUntil((await phone('run', { text: 'again', tools, conversation })).body.run, 'done')
  await goOn()
  assert.match(JSON.stringify(api.requests.at(-1)?.body.messages), /tap it.*again/)
  rmSync(join(home.folder, 'claude', 'projects'), { recursive: true })
  assert.match((await goOn())[0]?.message ?? '', /^The earlier conversation was not found on your PC/)
})

test("no token opens another's routes, and one run goes at a time", async () => {
  const run = await startEndlessRun()
  const secret = /Bearer (\w+)/.exec(
    readFileSync(join(browser.userDataPath, 'claudeCodePhoneMcp.json'), 'utf8'),
  )![1]
  const { token, phoneToken } = browser.record()
  const statuses = (path: string, body?: object) =>
    Promise.all(
      [token, phoneToken, secret].map(async token => (await browser.ask(path, { token, body })).status),
    )
  const ping = { id: 1, method: 'ping' }
  assert.deepEqual(await statuses('/mcp', ping), [200, 401, 401])
  assert.deepEqual(await statuses('/phone/info'), [401, 200, 401])
  assert.deepEqual(await statuses(`/phone-mcp/${run}`, ping), [401, 401, 200])

  assert.deepEqual(await phone('run', { text: 'go', tools }), {
    status: 409,
    body: {
      error: 'busy',
      message: 'Claude Code on your PC is still working on the last task. Stop it or wait.',
    },
  })
  await phone('stop', { run })
  assert.deepEqual(await pollUntil(run, 'done'), STOPPED)
})

test('a new token and switching off end the run', async () => {
  const old = browser.record().phoneToken
  const first = await startEndlessRun()
  await invoke(browser, 'agent:regeneratePhoneToken')
  assert.equal((await browser.ask('/phone/info', { token: old })).status, 401)
  assert.deepEqual(await pollUntil(first, 'done'), STOPPED)

  const second = await startEndlessRun()
  await invoke(browser, 'agent:setPhoneClaude', false)
  assert.equal((await phone('info')).status, 404)
  await invoke(browser, 'agent:setPhoneClaude', true)
  assert.deepEqual(await pollUntil(second, 'done'), STOPPED)
})
