import assert from 'node:assert/strict'
import { test } from 'node:test'
import { cleanPhoneContent, cleanPhoneTools } from './cleaning.ts'
import { PhoneRun } from './phoneRun.ts'

const schema = { type: 'object' }
const tool = (name: string, more = {}) => ({ name, input_schema: schema, ...more })
const stays = new AbortController().signal
const newRun = () => new PhoneRun(cleanPhoneTools([tool('tap')])!)
const failure = (text: string) => ({ content: [{ type: 'text', text }], isError: true })

test('one bad tool spoils the list', () => {
  assert.deepEqual(cleanPhoneTools([{ name: '_Tap2', inputSchema: schema }]), [
    { name: '_Tap2', description: '', inputSchema: schema },
  ])
  const bad = [
    [],
    Array.from({ length: 41 }, (_, index) => tool(`t${index}`)),
    [tool('a'), tool('a')],
    [tool('a'), tool('1a')],
    [tool('a'), null],
    [tool('a', { input_schema: { type: 'array' } })],
    [tool('a', { input_schema: { ...schema, description: 'x'.repeat(20_000) } })],
  ]
  for (const list of bad) assert.equal(cleanPhoneTools(list), undefined)
})

test("of the phone's answer only texts and well-formed pictures are kept", () => {
  const png = { type: 'image', data: 'A'.repeat(7_999_998).concat('=='), mimeType: 'image/png' }
  const empty = [{ type: 'text', text: '' }]
  assert.equal(cleanPhoneContent(Array(12).fill(png)).length, 10)
  assert.deepEqual(cleanPhoneContent([{ ...png, mimeType: 'image/gif' }, { ...png, data: 'A=A' }, 5]), empty)
  assert.deepEqual(cleanPhoneContent({}), empty)
  assert.deepEqual(cleanPhoneContent('half \ud83e'), [{ type: 'text', text: 'half \ufffd' }])
})

test('a poll waits for the next event, and only the newest thousand are kept', async context => {
  context.mock.timers.enable({ apis: ['setTimeout'] })
  const run = newRun()
  const inVain = run.poll(0, stays)
  context.mock.timers.tick(25_000)
  assert.deepEqual(await inVain, { events: [], done: false })
  const woken = run.poll(0, stays)
  run.add({ kind: 'step-end' })
  assert.deepEqual((await woken).events, [{ seq: 1, kind: 'step-end' }])
  for (let count = 0; count < 1000; count++) run.add({ kind: 'step-end' })
  const { events } = await run.poll(0, stays)
  assert.deepEqual([events[0]?.seq, events.length], [2, 1000])
})

test('a silent phone stops the run, and no call waits for ever', async context => {
  context.mock.timers.enable({ apis: ['setTimeout'] })
  const run = newRun()
  const unanswered = run.call('tap', {})
  context.mock.timers.tick(89_000)
  await run.poll(0, stays)
  context.mock.timers.tick(89_000)
  assert.equal(run.signal.aborted, false)
  context.mock.timers.tick(2000)
  assert.equal(run.signal.aborted, true)
  assert.deepEqual(
    await unanswered,
    failure('The phone did not answer in time (it may be locked or offline).'),
  )
  assert.equal(run.answer('1', { content: [] }), false)

  assert.deepEqual(await run.call('swipe', {}), failure('Unknown tool: swipe'))
  const cutOff = run.call('tap', {})
  run.end()
  assert.deepEqual(await cutOff, failure('The run ended.'))
})
