import assert from 'node:assert/strict'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Outcome } from '../../messages/define.ts'
import { profileFolder } from '../startup/profile.ts'
import { listAvatars } from './avatars.ts'
import { finishDeletions } from './folders.ts'
import { openRegistry } from './registry.ts'
import { createProfileService, type ServiceOptions } from './service.ts'

const STORED = [
  { id: 'default', email: 'main@mail.example' },
  { id: 'work', name: 'Work', color: '#00ff9c', avatar: 'gone.png' },
  { id: 'busy', name: 'Profile 4' },
]

function setUp(id = 'work', overrides: Partial<ServiceOptions> = {}) {
  const base = mkdtempSync(join(tmpdir(), 'profiles-'))
  writeFileSync(join(base, 'profiles.json'), JSON.stringify({ profiles: STORED }))
  const launched: string[][] = []
  const registry = openRegistry(base, () => {})
  const service = createProfileService({
    own: { id, base, dir: profileFolder(base, id), isGuest: id === 'guest', isDefault: id === 'default' },
    registry,
    listAvatars: () => [{ file: 'cat.png', name: 'Cat' }],
    launch: async args => void launched.push(args),
    isRunning: async folder => folder === profileFolder(base, 'busy'),
    focusCurrentWindow: () => {},
    ...overrides,
  })
  return { base, registry, service, launched }
}

const sentence = async (answer: Promise<Outcome>) => {
  const result = await answer
  return result.ok ? 'ok' : result.error
}

test('what is refused gets its sentence and changes nothing', async () => {
  const { service, launched } = setUp()
  const before = (await service.get()).profiles.map(({ createdAt: _, ...entry }) => entry)
  const cases: [Promise<Outcome>, string][] = [
    [service.create({ color: '' }), 'Pick a color from the list'],
    [service.create({ avatar: 'dog.png' }), 'That avatar is not available'],
    [service.update({ id: 'nobody', name: 'A' }), 'Unknown profile'],
    [service.update({ id: 'work', name: ' \n' }), 'Give the profile a name'],
    [service.update({ id: 'work', color: null }), 'Pick a color from the list'],
    [service.update({ id: 'work', name: 'A', avatar: '../cat.png' }), 'That avatar is not available'],
    [service.remove('..'), 'Unknown profile'],
    [service.remove('nobody'), 'Unknown profile'],
    [service.remove('default'), 'The main profile cannot be deleted'],
    [service.remove('work'), 'Switch to another profile before deleting this one'],
    [service.remove('busy'), 'That profile is open. Close its windows first, then delete it.'],
    [service.open('nobody'), 'Unknown profile'],
    [service.open('work'), 'ok'],
    [service.setLook({ name: 'A' }), 'Pick a color from the list'],
  ]
  for (const [answer, expected] of cases) assert.equal(await sentence(answer), expected)
  assert.deepEqual(
    (await service.get()).profiles.map(({ createdAt: _, ...entry }) => entry),
    before,
  )
  assert.deepEqual(launched, [])
})

test('a new profile gets a free name, colour and id, a folder, and a browser', async () => {
  const { base, service, launched } = setUp()
  const [plain, named] = [
    await service.create({}),
    await service.create({ name: ' Ünï / Club! ', signIn: true }),
  ]
  assert.ok(plain.ok && named.ok)
  assert.deepEqual([plain.profile.name, plain.profile.color], ['Profile 5', '#ff2bd6'])
  assert.match(plain.profile.id, /^profile-[0-9a-f]{4}$/)
  assert.match(named.profile.id, /^n-club-[0-9a-f]{4}$/)
  assert.ok(existsSync(profileFolder(base, named.profile.id)))
  assert.deepEqual(launched, [
    [`--profile=${plain.profile.id}`],
    [`--profile=${named.profile.id}`, '--profile-signin'],
  ])
})

test('a browser that does not start is told, and leaves no new profile behind', async t => {
  t.mock.method(console, 'warn', () => {})
  const { base, service } = setUp('work', { launch: () => Promise.reject(new Error('No room.')) })
  assert.equal(await sentence(service.create({ name: 'New' })), 'Could not create the profile: No room.')
  assert.equal(await sentence(service.open('default')), 'Could not open the profile: No room.')
  assert.equal((await service.get()).profiles.length, STORED.length)
  assert.deepEqual(readdirSync(join(base, 'Profiles')), [])
})

test('a deletion whose list cannot be written gives the folder back; one cut short is finished', async t => {
  const { base, registry, service } = setUp('default')
  mkdirSync(join(base, 'Profiles/work/data'), { recursive: true })
  mkdirSync(join(base, 'Profiles/.deleting-old-1-0123abcd/data'), { recursive: true })
  t.mock.method(registry, 'mutate', () => Promise.reject(new Error('Disk full')))
  assert.equal(await sentence(service.remove('work')), 'Could not update the profile list: Disk full')
  await finishDeletions(base)
  assert.deepEqual(readdirSync(join(base, 'Profiles'), { recursive: true }), ['work', join('work', 'data')])
})

test('a look from another computer keeps the avatar only when this computer lacks the new one', async () => {
  const { service } = setUp()
  for (const [avatar, kept] of [
    ['dog.png', 'gone.png'],
    ['cat.png', 'cat.png'],
    [undefined, null],
  ]) {
    await service.setLook({ name: 'Job', color: '#ABCDEF', avatar })
    assert.deepEqual(await service.getLook(), { name: 'Job', color: '#abcdef', avatar: kept })
  }
})

test('a profile is listed from its first change on, and no more when the list is lost', async () => {
  const { base, service } = setUp('default')
  rmSync(join(base, 'profiles.json'))
  assert.equal(await service.listedSince(), null)
  await service.setLook({ name: 'Job', color: '#abcdef' })
  const since = await service.listedSince()
  assert.ok(since)
  await sleep(5)
  assert.equal(await service.listedSince(), since)
})

test('only a name that nobody chose gives way to the address', async () => {
  for (const [id, name] of [
    ['default', 'ada'],
    ['busy', 'ada'],
    ['unlisted', 'ada'],
    ['work', 'Work'],
  ]) {
    const { service } = setUp(id)
    await service.saveEmail('ada@mail.example')
    await service.saveEmail(null)
    const current = await service.current()
    assert.deepEqual([current.name, current.email], [name, null], id)
  }
})

test('a guest changes nothing, sees no address, and keeps its own out of the list', async () => {
  const { base, service } = setUp('guest')
  const changes = [
    service.create({}),
    service.update({ id: 'work', name: 'A' }),
    service.remove('work'),
    service.setLook({}),
  ]
  for (const answer of changes) assert.equal(await sentence(answer), 'Guests cannot change profiles')
  await service.saveEmail('guest@mail.example')
  const { current, profiles } = await service.get()
  assert.equal(current.email, 'guest@mail.example')
  assert.deepEqual(
    profiles.map(({ email }) => email),
    [null, null, null],
  )
  assert.equal(await service.getLook(), null)
  assert.deepEqual(readdirSync(base), ['profiles.json'])
})

test('the avatars are those of the list that are really there', () => {
  assert.equal(listAvatars('ext/corvella/avatars').length, 12)
  const folder = mkdtempSync(join(tmpdir(), 'avatars-'))
  assert.deepEqual(listAvatars(folder), [])
  for (const file of ['a.png', '.b.png']) writeFileSync(join(folder, file), '')
  const listed = [{ file: 'a.png' }, { file: '.b.png' }, { file: 'missing.png' }, { file: './a.png' }, null]
  writeFileSync(join(folder, 'avatars.json'), JSON.stringify(listed))
  assert.deepEqual(listAvatars(folder), [{ file: 'a.png', name: 'a.png' }])
})
