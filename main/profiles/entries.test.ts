import assert from 'node:assert/strict'
import { test } from 'node:test'
import { normalizeEntry, normalizeRegistry } from './entries.ts'

test('a field that breaks its rule gets its default', () => {
  const cases: [field: string, stored: unknown, read: unknown][] = [
    ['color', '#ABCDEF', '#abcdef'],
    ['color', 'red', '#00e5ff'],
    ['name', 'x'.repeat(50), 'x'.repeat(40)],
    ['name', ' two\u0000\u00a0\n words ', 'two words'],
    ['name', '\t\n', 'work'],
    ['avatar', 'Cat.JPEG', 'Cat.JPEG'],
    ['avatar', '../cat.png', null],
    ['avatar', '.cat.png', null],
    ['email', 'Ada+x@Mail.Example', 'Ada+x@Mail.Example'],
    ['email', 'a da@mail.example', null],
    ['email', 'a@b@mail.example', null],
    ['email', 'ada@mail', null],
    ['createdAt', 'yesterday', 'yesterday'],
    ['isDefault', true, false],
    ['other', 1, undefined],
  ]
  for (const [field, stored, read] of cases) {
    const entry: Record<string, unknown> = { ...normalizeEntry({ id: 'work', [field]: stored }) }
    assert.equal(entry[field], read, `${field} ${JSON.stringify(stored)}`)
  }
})

test('the main profile comes first, and an id counts once', () => {
  const names = (profiles: unknown) => normalizeRegistry({ profiles }).profiles.map(({ name }) => name)
  const unusable = [null, { id: 'Work' }, { id: 'x'.repeat(41) }, { id: '../x' }]
  const stored = [
    { id: 'b' },
    ...unusable,
    { id: 'default', name: 'Home' },
    { id: 'a' },
    { id: 'b', name: 'Late' },
  ]
  assert.deepEqual(names(stored), ['Home', 'b', 'a'])
  assert.deepEqual(names([{ id: 'a' }]), ['Main', 'a'])
  assert.deepEqual(names('none'), ['Main'])
})
