import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { BotStatus } from '../../messages/pageBot.ts'
import { groupWith } from '../../test/support/pageBot/botFolder.ts'
import { collect, type Draft, draftOf, type EditedGroup, hasChanges, tooLarge } from './draft.ts'

const group = (more: Partial<EditedGroup> = {}): EditedGroup => ({
  ...groupWith({ business_name: ' The Shop ' }),
  ...more,
})
const draft = (more: Partial<Draft> = {}): Draft => ({
  engine: 'api',
  model: 'm',
  ollama_model: '',
  dry_run: true,
  autostart: false,
  kbs: [{ id: 'main', name: ' ' }],
  groups: [group()],
  ...more,
})

test('a save sends what was typed, and no notes that were never read', () => {
  const websites = [
    { name: ' Tea ', url: 'HTTP://Tea.example:80/?a', token: 'site-1' },
    { name: 'No address', url: ' ', token: 'site-2' },
    { name: 'Old', url: 'http://old' },
  ]
  const kbs = [
    { id: 'main', name: ' ' },
    { id: 'tea', name: 'Tea', notes: '' },
  ]
  const groups = [group({ name: '', websites, page_token: 'page-1' }), group({ id: 'other' })]
  const { config, ...rest } = collect(draft({ kbs, groups }))
  assert.deepEqual(rest, {
    kbNotes: { tea: '' },
    pageTokens: { shop: 'page-1' },
    siteTokens: { 'http://tea.example': 'site-1' },
  })
  assert.equal(config?.knowledge_bases?.[0]?.name, 'Untitled')
  const [first] = config?.groups ?? []
  assert.deepEqual([first?.name, first?.business_name], ['Untitled group', 'The Shop'])
  assert.deepEqual(first?.websites, [
    { name: 'Tea', url: 'HTTP://Tea.example:80/?a' },
    { name: 'Old', url: 'http://old' },
  ])
  assert.ok(!JSON.stringify(config).includes('-1'))
})

test('what would be cut off is refused with its limit', () => {
  const many = <Item>(count: number, item: Item) => Array.from({ length: count }, () => item)
  const cases: [Partial<Draft>, RegExp][] = [
    [{ kbs: many(51, { id: 'a', name: 'A' }) }, /at most 50 knowledge bases/],
    [{ groups: many(51, group()) }, /at most 50 groups/],
    [{ kbs: [{ id: 'a', name: 'Tea', notes: 'x'.repeat(200_001) }] }, /notes of "Tea" .* 200,000 characters/],
    [{ groups: [group({ websites: many(21, { name: '', url: 'http://a' }) })] }, /"Shop" has more than 20/],
  ]
  for (const [more, sentence] of cases) assert.match(tooLarge(draft(more)) ?? '', sentence)
  assert.equal(tooLarge(draft({ kbs: [{ id: 'a', name: '', notes: 'x'.repeat(200_000) }] })), undefined)
})

test('an edit in the depth of a group is a change of what was loaded', () => {
  const { kbs: knowledge_bases, groups, ...rest } = draft()
  const config = { ...rest, knowledge_bases, groups }
  const loaded = { config, knowledge: {}, models: ['m'] } as unknown as BotStatus
  const edited = draftOf(loaded)
  assert.equal(hasChanges(edited, loaded), false)
  edited.groups[0]!.channels.email = true
  assert.equal(hasChanges(edited, loaded), true)
})
