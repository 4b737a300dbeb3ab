import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { appendFileSync, mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, beforeEach, test } from 'node:test'
import { groupWith, hashOf, makeBotFolder, onMessenger } from '../../test/support/pageBot/botFolder.ts'
import { becomes } from '../../test/support/wait.ts'
import type { Profile } from '../startup/profile.ts'
import { runProfile } from '../util/program.ts'
import { recentEvents } from './activity.ts'
import { readLock, readReply } from './answers.ts'
import { addUrl, buildKnowledge, readKnowledge, removeFile, removeUrl } from './knowledge.ts'
import { launch } from './launch.ts'
import { lockInfo, startBot, stopBot } from './process.ts'
import { check, ollamaModels, test as tryMessage } from './questions.ts'
import { resume } from './resume.ts'
import { askBot } from './run.ts'
import { save } from './setup.ts'
import { readStatus } from './status.ts'

const profile = mkdtempSync(join(tmpdir(), 'corvella-profile-'))
runProfile({ dir: profile, isDefault: true } as Profile)

const folders: ReturnType<typeof makeBotFolder>[] = []
let bot: ReturnType<typeof makeBotFolder>

beforeEach(() => {
  bot = makeBotFolder()
  folders.push(bot)
  process.env.CORVELLA_BOT_DIR = bot.path
})
after(async () => {
  for (const folder of folders) await folder.remove()
  rmSync(profile, { recursive: true })
})

const shop = groupWith({ business_name: 'The Shop', channels: onMessenger, page_id: '12345' })
const saveShop = () =>
  save({ config: { groups: [shop] }, kbNotes: { main: 'Tea costs 3.' }, pageTokens: { shop: 'EAAB-1' } })

test('the bot runs once, is known to the next browser, and ends before another starts', async () => {
  await saveShop()
  bot.misbehave('ends slowly')
  const [first, second] = await Promise.all([startBot('one window'), startBot('another')])
  assert.ok(first.ok)
  assert.deepEqual(second, { ok: false, error: 'The bot is already running.' })
  assert.equal((await lockInfo())?.started_by, 'one window')
  const { args, secrets } = bot.runs().at(-1)!
  assert.deepEqual(args, ['--by', 'one window'])
  assert.deepEqual(secrets, { META_PAGE_TOKENS: hashOf({ shop: 'EAAB-1' }) })

  const restarted = await save({ config: { dry_run: false } })
  assert.deepEqual(restarted, { ok: true, restarted: true, restartError: '' })
  assert.equal((await lockInfo())?.mode, 'live')
  assert.equal(bot.running().length, 1)
  // A save that comes while it ends must not start it again.
  assert.deepEqual(await Promise.all([stopBot(), save({})]), [{ ok: true }, { ok: true }])
  assert.deepEqual([bot.running(), bot.has('bot.lock'), bot.has('logs/overlaps.log')], [[], false, false])
  assert.deepEqual(await stopBot(), { ok: true })
})

test('the bot that starts with the browser is the only one', async () => {
  bot.write('config.json', { autostart: true })
  await Promise.all([launch(), launch()])
  assert.equal((await lockInfo())?.started_by, 'Corvella (autostart)')
  assert.equal(bot.runs().filter(({ args }) => args[0] === '--by').length, 1)
  await stopBot()
})

test('a bot that does not last is explained, and leaves no process behind', { timeout: 60_000 }, async () => {
  await saveShop()
  bot.misbehave('exits')
  const error = 'The bot stopped right away. No channel could be opened'
  assert.deepEqual(await startBot('me'), { ok: false, error })
  bot.misbehave('never locks')
  assert.equal((await startBot('me')).ok, false)
  assert.deepEqual(bot.running(), [])

  const { PATH } = process.env
  process.env.PATH = profile
  const [start, answer] = [await startBot('me'), await tryMessage({ message: 'Hi', group: '', channel: '' })]
  process.env.PATH = PATH
  const missing = { ok: false, error: 'Python was not found. Install Python 3, then try again.' }
  assert.deepEqual([start, answer], [missing, missing])
})

test('a lock that names another program stops nothing', async () => {
  const other = spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)'])
  try {
    bot.write('bot.lock', { pid: other.pid })
    assert.equal(await lockInfo(), null)
    assert.deepEqual(await stopBot(), { ok: true })
    assert.equal(other.kill(0), true)
  } finally {
    other.kill()
  }
  for (const pid of [-1, 0, 1, 2.5, '77', null]) assert.equal(readLock({ pid }), undefined)
})

test('chats are resumed by the running bot, or in its state while it sleeps', async () => {
  const paused = (customer: string) => ({ paused_until: '2999-01-01T00:00:00', pause_reason: 'x', customer })
  const conversations = { 'web:1': paused('Ada'), 'fb:2': paused('Bo') }
  assert.deepEqual(await resume(['web:1']), { ok: false, error: 'No bot state yet.' })
  bot.write('state.json', { conversations, usage_groups: {}, seen: [1] })
  assert.deepEqual(await resume(['../x', 'a b']), { ok: false, error: 'Nothing to resume.' })
  assert.deepEqual(await resume(['web:1', 'gone']), { ok: true, pending: false })
  const { conversations: stored, seen } = bot.json('state.json')
  assert.deepEqual([stored['web:1'].paused_until, stored['fb:2'].customer, seen], [null, 'Bo', [1]])
  assert.equal(stored.gone, undefined)

  await startBot('me')
  assert.deepEqual(await resume(['fb:2']), { ok: true, pending: true })
  await becomes(() => bot.json('state.json').conversations['fb:2'].paused_until, null)
  await stopBot()
})

test('the bot’s tokens are hidden wherever it tells them', { timeout: 60_000 }, async () => {
  await saveShop()
  bot.misbehave('leaks')
  bot.write('state.json', {
    conversations: { 'web:1': { paused_until: '2999-01-01T00:00:00', pause_reason: 'EAAB-1' } },
    usage_groups: { 'EAAB-1': { name: 'EAAB-1', days: {} } },
  })
  await startBot('EAAB-1')
  const answers = [
    await tryMessage({ message: 'Hi', group: 'shop', channel: 'email' }),
    await tryMessage({ message: 'broken', group: 'shop', channel: 'email' }),
    await check('Shop'),
    await readStatus(),
  ]
  await stopBot()
  for (const answer of answers) {
    const text = JSON.stringify(answer)
    assert.ok(text.includes('<token hidden>'), text)
    assert.ok(!text.includes('EAAB-1'), text)
  }
})

test('a message reaches the bot as it is, and the answer may be a refusal', async () => {
  await saveShop()
  const cases: [message: string, group: string, channel: string, args: string[]][] = [
    ['--check', 'shop', 'email', [' --check', '--group', 'shop', '--channel', 'email']],
    ['-5%\0', '../x', 'fax', [' -5%']],
    ['x'.repeat(3000), '', '', ['x'.repeat(2000)]],
  ]
  for (const [message, group, channel, args] of cases) {
    const answer = await tryMessage({ message, group, channel })
    assert.ok(answer.ok && answer.result.reply.includes('Tea costs 3.'))
    assert.deepEqual(bot.runs().at(-1)!.args, ['--reply-test', ...args])
  }
  const ask = (message: string) => tryMessage({ message, group: 'shop', channel: 'website' })
  assert.deepEqual(await ask('broken'), { ok: false, error: 'The model did not answer' })
  const skipped = await ask('newsletter')
  assert.ok(skipped.ok && skipped.result.skip)
  const handedOver = { reply: null, needs_human: true, reason: 'Angry' }
  assert.deepEqual(readReply(handedOver), { ...handedOver, reply: '', skip: false })
})

test('a test of the channels tells only of one group, unless the bot breaks', async () => {
  const groups = [{ ...shop, id: 'new', name: 'New shop' }, groupWith({ id: 'quiet', name: 'Quiet' })]
  await save({ config: { groups } })
  const text = 'New shop · Messenger: PROBLEM: no Page token'
  assert.deepEqual(await check('New shop'), { ok: false, text })
  assert.deepEqual(await check('Quiet'), { ok: false, text: '' })
  bot.misbehave('no answer')
  const broken = await check('New shop')
  assert.equal(broken.text, text)
  assert.match(broken.error!, /the bot broke$/)
})

test('a bot that hangs, floods or talks nonsense gives no answer', async () => {
  await saveShop()
  const ask = (limit: number) => askBot(['--reply-test', 'Hi'], readReply, limit)
  bot.misbehave('hangs')
  assert.deepEqual(await ask(500), { error: 'Timed out' })
  const cases = [
    ['floods', 'The bot printed more than can be read.'],
    ['wrong answer', 'No answer from the bot.'],
    ['no answer', 'Traceback: the bot broke with <token hidden>'],
  ] as const
  for (const [fault, error] of cases) {
    bot.misbehave(fault)
    assert.deepEqual(await ask(30_000), { error }, fault)
  }
  assert.deepEqual(await ollamaModels(), { ok: false, error: 'No answer from the bot.', models: [] })
})

test('what a knowledge base holds is listed, also when the bot can’t', async () => {
  await saveShop()
  const base = 'main'
  bot.write('knowledge/files/prices.txt', 'Tea: 3')
  bot.write('knowledge/files/odd.pdf', '')
  writeFileSync(join(bot.path, 'knowledge/files/odd.pdf'), Buffer.from([0xff, 0xfe]))
  const url = 'http://127.0.0.1:9/page?a=1#b'
  for (const typed of [url, ` ${url} `]) assert.deepEqual(await addUrl({ base, url: typed }), { ok: true })
  assert.deepEqual(bot.json('knowledge/sources.json'), { urls: [url] })

  const built = await buildKnowledge(base)
  assert.ok(built.ok)
  assert.deepEqual(
    built.results.map(({ source, ok }) => [source, ok]),
    [
      ['odd.pdf', false],
      ['prices.txt', true],
      [url, false],
    ],
  )
  const { main } = await readKnowledge([{ id: base, name: '' }])
  assert.deepEqual(main!.files, [
    { name: 'odd.pdf', chars: undefined },
    { name: 'prices.txt', chars: 6 },
  ])
  bot.misbehave('wrong answer')
  assert.deepEqual((await readKnowledge([{ id: base, name: '' }])).main, {
    notes: 'Tea costs 3.',
    files: [{ name: 'odd.pdf' }, { name: 'prices.txt' }],
    urls: [{ url }],
  })

  assert.deepEqual(await addUrl({ base, url: 'ftp://a' }), {
    ok: false,
    error: 'Use an http or https address.',
  })
  assert.deepEqual(await addUrl({ base, url: 'a.b' }), { ok: false, error: 'That is not a web address.' })
  for (const name of ['../../config.json', '.x', ''])
    assert.deepEqual(await removeFile({ base, name }), { ok: false, error: 'Bad file name' })
  await assert.rejects(removeFile({ base: '../x', name: 'a' }), /Bad knowledge base id/)
  await assert.rejects(async () => addUrl({ base: '../x', url }), /Bad knowledge base id/)
  await removeFile({ base, name: 'odd.pdf' })
  await removeUrl({ base, url })
  assert.deepEqual(bot.json('knowledge/sources.json'), { urls: [] })
  assert.equal(bot.has('knowledge/files/odd.pdf'), false)
})

test('the newest events are read from the end of a long log', async () => {
  const line = (at: number, more = {}) => `${JSON.stringify({ at: String(at), type: 'reply', ...more })}\n`
  const file = join(bot.path, 'logs/conversations.jsonl')
  bot.write('logs/conversations.jsonl', `${'x'.repeat(200_000)}\n`)
  for (let at = 0; at < 30; at++) appendFileSync(file, line(at, { reply: 'é'.repeat(at * 500) }))
  appendFileSync(file, '{"at": "30", "ty')
  const events = await recentEvents()
  assert.deepEqual(
    events.map(({ at }) => Number(at)),
    Array.from({ length: 19 }, (_, index) => 29 - index),
  )
  assert.equal(events[0]!.reply.length, 29 * 500)
  assert.ok(statSync(file).size > 400_000)
})
