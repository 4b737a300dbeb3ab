import assert from 'node:assert/strict'
import { test } from 'node:test'
import { checkSetup } from './checkSetup.ts'

const BASES = [{ id: 'main', name: 'Main knowledge' }]
const group = (more: object) => ({ id: 'shop', name: 'Shop', kbs: ['main'], ...more })
const site = (url: string, name = '') => ({ websites: [{ name, url }] })
const check = (given: object, stored = {}) => checkSetup({ knowledge_bases: BASES, ...stored }, { ...given })

test('each mistake has its sentence, and all are told at once', () => {
  const cases: [given: object, error: string][] = [
    [{ engine: 'ollama' }, 'Choose an Ollama model, or switch the engine back to Claude.'],
    [{ groups: [group({ kbs: ['gone'] })] }, 'Group "Shop" needs at least one knowledge base.'],
    [{ groups: [group({ page_id: '12a45' })] }, 'Group "Shop": the Page ID should be numbers only.'],
    [
      { groups: [group({ channels: { instagram: true } })] },
      'Group "Shop": add the Facebook Page ID, or switch Messenger and Instagram off.',
    ],
    [
      { groups: [group(site('shop.example'))] },
      'Group "Shop": "shop.example" needs a full address like http://localhost:8092.',
    ],
    [{ groups: [group(site('localhost:80'))] }, 'Website addresses must start with http:// or https://.'],
    [
      { groups: [group(site('http://a/')), { ...group(site('HTTP://A:80?b')), id: 'other' }] },
      'http://a is listed twice. A website belongs to one group.',
    ],
    [{ groups: [{ id: '../x' }] }, 'Keep at least one group.'],
  ]
  for (const [given, error] of cases) assert.deepEqual(check(given).errors, [error])
  const all = cases.slice(1, 3).map(([given]) => (given as { groups: object[] }).groups[0]!)
  const twoGroups = [all[0], { ...all[1], id: 'second' }]
  assert.deepEqual(check({ engine: 'ollama', groups: twoGroups }).errors, [
    cases[0]![1],
    cases[1]![1],
    cases[2]![1],
  ])
})

test('what is good is taken over, and the rest keeps its stored value', () => {
  const stored = { engine: 'api', model: 'claude-opus-5-5', ollama_model: 'big:13b', dry_run: true, poll: 5 }
  const given = { engine: 'gpt', model: '', ollama_model: 'a b', dry_run: false, autostart: true }
  const { config, errors, siteUrls } = check(given, stored)
  assert.deepEqual(errors, [])
  assert.deepEqual(config, { knowledge_bases: BASES, ...stored, dry_run: false, autostart: true })
  assert.equal(siteUrls, undefined)
})

test('lists are cut and cleaned, and the main knowledge base is always there', () => {
  const bases = Array.from({ length: 60 }, (_, index) => ({ id: `kb-${index}`, name: 'N'.repeat(90) }))
  const twice = [bases[0], bases[0], { id: 'Bad id' }, ...bases.slice(1)]
  const kept = check({ knowledge_bases: twice }).config.knowledge_bases as { id: string; name: string }[]
  assert.equal(kept.length, 49)
  assert.deepEqual(kept[0], BASES[0])
  assert.equal(kept[1]!.name.length, 80)

  const websites = Array.from({ length: 30 }, (_, index) => ({
    name: '',
    url: `https://Site${index}.example/`,
  }))
  const { config, siteUrls } = check({ groups: [group({ websites, gmail: { query: 'q'.repeat(400) } })] })
  const [only] = config.groups as { websites: object[]; gmail: { query: string } }[]
  assert.equal(siteUrls!.length, 20)
  assert.deepEqual(only!.websites[0], { name: 'site0.example', url: 'https://site0.example' })
  assert.equal(only!.gmail.query.length, 300)
})
