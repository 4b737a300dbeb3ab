import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Collection } from '../../../messages/sync.ts'
import { hashValue, plaintextBytes } from '../values.ts'
import { RULES } from './index.ts'
import { fittingSetup, normPagebot, summarise } from './pagebot.ts'

const site = 'https://a.example/'
const link = { v: 1, name: '', port: 9222, addresses: ['x', '999.1.1.1'], token: 'ab'.repeat(16) }
const tabsOf = (tasks: unknown) => ({ deviceName: ' ', updated: 5.5, tasks })

test('a value is made valid and bounded, or refused', () => {
  const bangs = (...redirects: unknown[]) =>
    redirects.map(redirect => ({ phrase: '!a', snippet: 's', redirect, other: 1 }))
  const cases: [Collection, string, unknown, unknown][] = [
    [
      'bookmarks',
      site,
      { title: ' a\nb ', tags: [' a  b ', 'x', 5, 'a-b', ' '] },
      { title: 'a b', tags: ['a-b', 'x'] },
    ],
    ['bookmarks', site, { title: `${'x'.repeat(299)}😀` }, { title: `${'x'.repeat(299)}\ufffd`, tags: [] }],
    ['bookmarks', site, 'text', undefined],
    [
      'history',
      site,
      { title: null, lastVisit: 9.9, visitCount: 1.7 },
      { title: '', lastVisit: 9, visitCount: 1 },
    ],
    ['history', site, { lastVisit: 0, visitCount: 1 }, undefined],
    ['history', site, { lastVisit: 5, visitCount: '3' }, undefined],

    ['settings', 'darkMode', 2, 2],
    ['settings', 'darkMode', true, undefined],
    ['settings', 'startupTabOption', 2.5, undefined],
    ['settings', 'customUserAgent', null, null],
    ['settings', 'toString', 'x', undefined],
    ['settings', 'searchEngine', { name: '', url: site }, { url: site }],
    ['settings', 'searchEngine', { name: 'Bing', url: site }, { name: 'Bing' }],
    [
      'settings',
      'customBangs',
      bangs('https://a.example/?q=%s', 'javascript:alert(1)', 'file:///etc/passwd'),
      [{ phrase: '!a', snippet: 's', redirect: 'https://a.example/?q=%s' }],
    ],
    ['settings', 'customBangs', bangs(site, 5), undefined],
    ['settings', 'customBangs', bangs(...Array(201).fill(site)), undefined],
    [
      'settings',
      'filtering',
      { blockingLevel: 3, contentTypes: ['script'], other: 1 },
      { contentTypes: ['script'] },
    ],
    ['settings', 'filtering', { exceptionDomains: ['x'.repeat(51_200)] }, undefined],
    ['settings', 'keyMap', { addTab: ['a', 'b'], quit: 'c' }, { addTab: ['a', 'b'], quit: 'c' }],
    ['settings', 'keyMap', { addTab: Array(6).fill('a') }, undefined],

    ['tabs', '', { tasks: [] }, undefined],
    [
      'tabs',
      '',
      { ...tabsOf([{ name: '\0', tabs: [{ url: 'file:///a' }] }, 5]), claudeCode: link },
      {
        deviceName: 'Device',
        updated: 5,
        tasks: [{ name: null, tabs: [] }],
        claudeCode: { ...link, name: 'PC', addresses: ['999.1.1.1'] },
      },
    ],
    [
      'tabs',
      '',
      { ...tabsOf([]), claudeCode: { ...link, token: 'AB'.repeat(16) } },
      { deviceName: 'Device', updated: 5, tasks: [] },
    ],

    [
      'profile',
      'look',
      { name: ' a   b ', color: '#ABCDEF', avatar: '../a.png' },
      { name: 'a b', color: '#abcdef', avatar: null },
    ],
    ['profile', 'look', { name: 'a', color: 'red' }, undefined],
    [
      'shortcuts',
      'list',
      {
        items: [
          { name: 'a', url: ` ${site}`, icon: 'ext/corvella/sites/A.svg' },
          { name: 'b', url: site },
          null,
        ],
      },
      { items: [{ name: 'a', url: site, icon: null }] },
    ],
    ['extensions', 'a'.repeat(32), {}, { name: 'Extension' }],
  ]
  for (const [collection, key, value, expected] of cases) {
    assert.deepEqual(
      RULES[collection].norm(value, key),
      expected,
      `${collection} ${JSON.stringify(value)?.slice(0, 99)}`,
    )
  }
})

test('a list of tabs is cut at 50 tasks and 500 tabs', () => {
  const tabs = (count: number) => Array.from({ length: count }, () => ({ url: site, title: '' }))
  const tasks = (value: unknown) =>
    (RULES.tabs.norm(tabsOf(value), '') as { tasks: { tabs: unknown[] }[] }).tasks
  assert.equal(tasks(Array.from({ length: 60 }, () => ({ tabs: tabs(1) }))).length, 50)
  assert.deepEqual(
    tasks([{ tabs: tabs(450) }, { tabs: tabs(80) }, { tabs: tabs(1) }]).map(task => task.tabs.length),
    [450, 50],
  )
})

test('only what is news changes a hash', () => {
  assert.equal(hashValue({ b: 1, a: [2, 'x'] }), 'bbb8e7667558a86d3622dafcc40ea846')
  assert.equal(RULES.tabs.hashOf({ updated: 1, tasks: [] }), RULES.tabs.hashOf({ tasks: [], updated: 2 }))
  assert.equal(RULES.extensions.hashOf({ name: 'a' }), RULES.extensions.hashOf({ name: 'b' }))
})

test('only the keys of a collection are taken', () => {
  const cases: [Collection, string, boolean][] = [
    ['history', 'file:///a', false],
    ['bookmarks', 'file:///a', true],
    ['bookmarks', 'javascript:alert(1)', false],
    ['history', site + 'a'.repeat(2048), false],
    ['settings', 'constructor', false],
    ['settings', 'passwordManager', false],
    ['tabs', '../x', false],
    ['extensions', 'a'.repeat(32), true],
  ]
  for (const [collection, key, isValid] of cases) assert.equal(RULES[collection].validKey(key), isValid, key)
})

const group = {
  id: 'shop',
  name: 'Shop',
  kbs: ['main', 'unknown'],
  channels: { email: true, website: 'yes' },
  page_id: '12a',
  websites: [{ name: 'a', url: `${site}/` }, { url: 'javascript:alert(1)' }],
  page_token: 'never',
}
const setup = {
  config: {
    engine: 'x'.repeat(21),
    model: 'm',
    knowledge_bases: [{ id: 'main' }, { id: 'api-keys' }],
    groups: [group],
  },
  kbNotes: { main: 'notes', 'api-keys': 'notes', unknown: 'notes' },
}

test("a bot's setup travels without secrets, and says which notes stay behind", () => {
  const value = normPagebot(setup)!
  assert.deepEqual(value.config, {
    engine: null,
    model: 'm',
    ollama_model: null,
    knowledge_bases: [
      { id: 'main', name: 'main' },
      { id: 'api-keys', name: 'api-keys' },
    ],
    groups: [
      {
        id: 'shop',
        name: 'Shop',
        business_name: '',
        kbs: ['main'],
        channels: { messenger: false, instagram: false, website: false, email: true },
        page_id: '',
        websites: [{ name: 'a', url: `${site}/` }],
        gmail: { query: '' },
      },
    ],
  })
  assert.deepEqual([value.kbNotes, value.notesOmitted], [{ main: 'notes' }, ['api-keys']])
  assert.deepEqual(normPagebot(value), value)
})

test('as many notes travel as fit, the shortest first', () => {
  const lengths = { a: 40_000, b: 10, c: 30_000, d: 0 }
  const value = fittingSetup({
    config: {
      engine: null,
      model: null,
      ollama_model: null,
      groups: [],
      knowledge_bases: Object.keys(lengths).map(id => ({ id, name: id })),
    },
    kbNotes: Object.fromEntries(Object.entries(lengths).map(([id, length]) => [id, 'x'.repeat(length)])),
  })!
  assert.deepEqual([Object.keys(value.kbNotes), value.notesOmitted], [['b', 'c'], ['a']])
  assert.ok(plaintextBytes('setup', value, Date.now()) <= 60_000)
})

test('before a setup is taken over, the user is told whose tokens would go', () => {
  const tokens = {
    pageTokenGroups: ['shop', 'old'],
    siteTokenUrls: ['https://a.example', 'https://b.example'],
  }
  assert.deepEqual(summarise(setup, { tokens, isRunning: true }), {
    groups: [{ name: 'Shop', channels: ['email'], websites: 1, pageId: false }],
    kbs: 2,
    engine: null,
    model: 'm',
    notesIncluded: 1,
    notesOmitted: 1,
    tokensLost: ['old', 'https://b.example'],
    botRunning: true,
  })
})
