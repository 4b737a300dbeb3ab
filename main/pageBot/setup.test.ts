import assert from 'node:assert/strict'
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, beforeEach, test } from 'node:test'
import type { BotGroup } from '../../messages/pageBot.ts'
import { groupWith, makeBotFolder } from '../../test/support/pageBot/botFolder.ts'
import type { Profile } from '../startup/profile.ts'
import { runProfile } from '../util/program.ts'
import { secrets } from '../util/secrets.ts'
import { inSetupLine, loadConfigMigrated } from './config.ts'
import { deleteKb, importPendingTokens, save } from './setup.ts'
import { takeSnapshot } from './snapshot.ts'
import { readStatus } from './status.ts'
import { pageTokens, siteTokens } from './tokens.ts'

const profile = mkdtempSync(join(tmpdir(), 'corvella-profile-'))
runProfile({ dir: profile, isDefault: true } as Profile)

const folders: ReturnType<typeof makeBotFolder>[] = []
let bot: ReturnType<typeof makeBotFolder>

function useBot(files: Record<string, unknown> = {}): void {
  bot = makeBotFolder(files)
  folders.push(bot)
  process.env.CORVELLA_BOT_DIR = bot.path
}

beforeEach(() => {
  useBot()
  for (const name of readdirSync(profile).filter(name => name.startsWith('pageBot')))
    rmSync(join(profile, name))
})
after(async () => {
  for (const folder of folders) await folder.remove()
  rmSync(profile, { recursive: true })
})

const load = () => inSetupLine(loadConfigMigrated)
const inProfile = (name: string) => join(profile, name)
const group = (id: string, more: Partial<BotGroup> = {}) => groupWith({ id, name: id, ...more })

test('an older setup is brought over once, with its notes, its token and its sign-in', async () => {
  const oldToken = await secrets().encrypt('EAAB-old')
  writeFileSync(inProfile('pageBotToken'), oldToken)
  useBot({
    'config.json': {
      business_name: 'Steel Works',
      channels: ['messenger', 'website', 'email'],
      page_id: '102938475610293',
      websites: [
        {
          name: 'Roof Shop',
          url: 'http://localhost:8092',
          notes: 'Panels cost 4.',
          business_name: 'Roofs Inc',
        },
        { name: 'Plain', url: 'http://localhost:8090/' },
      ],
      gmail: { notes: 'Be short.', query: 'to:sales', business_name: '' },
      reply_delay: 7,
    },
    'gmail/token.json': { refresh: 1 },
    'gmail/account.json': { email: 'sales@example.com' },
  })

  const config = await load()
  const channels = { messenger: false, instagram: false, website: false, email: false }
  assert.deepEqual(config.groups, [
    {
      ...group('main', { name: 'Steel Works group', business_name: 'Steel Works' }),
      channels: { ...channels, messenger: true, website: true },
      page_id: '102938475610293',
      websites: [{ name: 'Plain', url: 'http://localhost:8090/' }],
    },
    {
      ...group('roof-shop', { name: 'Roof Shop', business_name: 'Roofs Inc', kbs: ['roof-shop'] }),
      channels: { ...channels, website: true },
      websites: [{ name: 'Roof Shop', url: 'http://localhost:8092' }],
    },
    {
      ...group('gmail', { name: 'Email', business_name: 'Steel Works', kbs: ['gmail'] }),
      channels: { ...channels, email: true },
      gmail: { query: 'to:sales' },
    },
  ])
  assert.equal(bot.read('knowledge/kb/roof-shop/notes.md'), 'Panels cost 4.')
  assert.equal(bot.read('knowledge/kb/gmail/notes.md'), 'Be short.')
  assert.deepEqual(bot.json('gmail/gmail/token.json'), { refresh: 1 })
  assert.deepEqual(await pageTokens.read(), { main: 'EAAB-old' })
  const written = bot.json('config.json')
  assert.equal(written.reply_delay, 7)
  assert.equal(written.poll_seconds, 20)
  assert.equal(written.websites, undefined)

  const { ino } = statSync(join(bot.path, 'config.json'))
  assert.deepEqual(await load(), config)
  assert.equal(statSync(join(bot.path, 'config.json')).ino, ino)
  assert.equal(readFileSync(inProfile('pageBotToken'), 'utf8'), oldToken)
})

test('while the old token is locked away, the older setup waits for it', async () => {
  writeFileSync(inProfile('pageBotToken'), 'locked')
  useBot({ 'config.json': { channels: ['messenger'], page_id: '12345' } })
  assert.equal((await load()).page_id, undefined)
  assert.equal(bot.json('config.json').page_id, '12345')
  writeFileSync(inProfile('pageBotToken'), await secrets().encrypt('EAAB-old'))
  await load()
  assert.deepEqual(await pageTokens.read(), { main: 'EAAB-old' })
  assert.equal(bot.json('config.json').page_id, undefined)
})

test('a save keeps the tokens of what remains, and the bot’s own settings', async () => {
  const site = { name: 'Shop', url: 'HTTPS://Shop.Example:443/tea/?a=1' }
  const first = {
    config: { groups: [group('main', { websites: [site] }), group('group-2')] },
    kbNotes: { main: 'Tea costs 3.', gone: 'Nobody reads this.' },
    pageTokens: { main: ' page-1 ', 'group-2': 'page-2', gone: 'page-3' },
    siteTokens: { [site.url]: 'site-1' },
  }
  assert.deepEqual(await save(first), { ok: true })
  assert.equal(bot.read('knowledge.md'), 'Tea costs 3.')
  assert.equal(bot.has('knowledge/kb/gone'), false)
  assert.equal(bot.json('config.json').poll_seconds, 20)
  assert.equal(bot.json('config.json').page_access_token, '')
  assert.deepEqual(await pageTokens.read(), { main: 'page-1', 'group-2': 'page-2' })
  assert.deepEqual(await siteTokens.read(), { 'https://shop.example/tea': 'site-1' })
  for (const secret of ['page-1', 'page-2', 'site-1']) {
    for (const name of readdirSync(profile).filter(name => name.startsWith('pageBot')))
      assert.ok(!readFileSync(inProfile(name), 'utf8').includes(secret))
  }

  // As sync sends a setup: without tokens, and here without the second group.
  assert.deepEqual(await save({ config: { groups: [group('main', { websites: [site] })] } }), { ok: true })
  assert.deepEqual(await pageTokens.read(), { main: 'page-1' })
  assert.deepEqual(siteTokens.names(), ['https://shop.example/tea'])
  await save({ config: { groups: [group('main')] } })
  assert.deepEqual(siteTokens.names(), [])
  const snapshot = await takeSnapshot()
  assert.deepEqual(snapshot.kbNotes, { main: 'Tea costs 3.' })
  assert.deepEqual(Object.keys(snapshot.config), [
    'engine',
    'model',
    'ollama_model',
    'knowledge_bases',
    'groups',
  ])
})

test('a save with mistakes writes nothing', async () => {
  await load()
  const before = bot.read('config.json')
  const wrong = { groups: [group('main', { page_id: 'x' })], dry_run: false }
  const answer = await save({ config: wrong, kbNotes: { main: 'x' }, pageTokens: { main: 'x' } })
  assert.deepEqual(answer, { ok: false, error: 'Group "main": the Page ID should be numbers only.' })
  assert.equal(bot.read('config.json'), before)
  assert.equal(bot.has('knowledge.md'), false)
  assert.deepEqual(
    readdirSync(profile).filter(name => name.startsWith('pageBot')),
    [],
  )
})

test('tokens that cannot be read are left alone until a new one takes their place', async () => {
  writeFileSync(inProfile('pageBotPageTokens'), 'locked')
  writeFileSync(inProfile('pageBotSiteTokens'), 'locked too')
  useBot({ 'pending-site-tokens.json': { 'http://localhost:8092/': 'site-1' } })
  await importPendingTokens()
  await save({ config: { groups: [group('main')] } })
  assert.equal(readFileSync(inProfile('pageBotPageTokens'), 'utf8'), 'locked')
  assert.equal(readFileSync(inProfile('pageBotSiteTokens'), 'utf8'), 'locked too')
  assert.ok(bot.has('pending-site-tokens.json'))
  assert.match((await readStatus()).warnings.join(), /tokens cannot be read/)

  await save({ pageTokens: { main: 'new' } })
  assert.deepEqual(await pageTokens.read(), { main: 'new' })
  const copy = readdirSync(profile).find(name => name.startsWith('pageBotPageTokens-unreadable'))
  assert.equal(readFileSync(inProfile(copy!), 'utf8'), 'locked')
})

test('tokens that the bot has left are taken over under the address of their website', async () => {
  useBot({ 'pending-site-tokens.json': { 'http://LOCALHOST:8092/': ' site-1 ', 'http://a': 5 } })
  await importPendingTokens()
  assert.deepEqual(await siteTokens.read(), { 'http://localhost:8092': 'site-1' })
  assert.equal(bot.has('pending-site-tokens.json'), false)
  bot.write('pending-site-tokens.json', '{"http://b": "si')
  await importPendingTokens()
  assert.ok(bot.has('pending-site-tokens.json'))
})

test('a slip in the configuration costs neither its text nor the tokens', async () => {
  await save({ config: { groups: [group('main'), group('shop')] }, pageTokens: { shop: 'page-1' } })
  writeFileSync(inProfile('pageBotToken'), 'locked')
  const slip = bot.read('config.json').replace('"groups"', 'groups"')
  bot.write('config.json', slip)
  const { warnings, config } = await readStatus()
  const [copy] = readdirSync(bot.path).filter(name => name.startsWith('config-damaged-'))
  assert.match(warnings.join(), new RegExp(copy!))
  assert.equal(bot.read(copy!), slip)
  assert.deepEqual(
    config.groups.map(({ id }) => id),
    ['main'],
  )
  await save({ config: { groups: [group('main')] } })
  assert.deepEqual(pageTokens.names(), ['shop'])
  assert.equal(readdirSync(bot.path).filter(name => name.startsWith('config-damaged-')).length, 1)
})

test('a knowledge base goes with its files, unless a group has no other', async () => {
  const knowledge_bases = ['main', 'roofs', 'tea'].map(id => ({ id, name: id }))
  const groups = [group('a', { kbs: ['roofs', 'tea'] }), group('b', { kbs: ['tea'] })]
  await save({ config: { knowledge_bases, groups }, kbNotes: { roofs: 'Red.', tea: 'Green.' } })
  const refusals: [id: string, error: string][] = [
    ['main', 'The main knowledge base cannot be deleted.'],
    ['../x', 'Bad knowledge base id'],
    ['tea', 'Group "b" only uses this knowledge base. Give it another one first.'],
  ]
  for (const [id, error] of refusals) {
    const answer = await deleteKb(id).catch((failure: Error) => ({ error: failure.message }))
    assert.equal('error' in answer && answer.error, error)
  }
  assert.ok(bot.has('knowledge/kb/tea/notes.md'))
  assert.deepEqual(await deleteKb('roofs'), { ok: true })
  assert.equal(bot.has('knowledge/kb/roofs'), false)
  assert.deepEqual(bot.json('config.json').groups[0].kbs, ['tea'])
})
