import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Skill } from '../../messages/skills.ts'
import type { WatcherForm } from '../../messages/watchers.ts'
import { readForm } from './form.ts'

const skills = [
  { id: 'free', unattended: true },
  { id: 'watched', unattended: false },
] as Skill[]

const read = (form: object) => readForm({ url: 'HTTP://shop.test', ...form } as WatcherForm, skills)

test('each bad entry has its sentence', () => {
  const cases: [object, RegExp][] = [
    [{ url: 'file:///etc/passwd', mode: 'gone' }, /Watch a web page/],
    [{ url: 'https://' }, /Watch a web page/],
    [{ url: `https://shop.test/?${'a'.repeat(2000)}` }, /too long/],
    [{ mode: 'gone', text: '  ' }, /Type the text to look for/],
    [{ mode: 'below', number: '$5' }, /Type the price or number/],
    [{ mode: 'above', number: '1e999' }, /Type the price or number/],
    [{ action: 'skill', skillId: '' }, /Choose a skill to run/],
    [{ action: 'skill', skillId: 'watched' }, /only runs while you watch/],
    [{ action: 'agent', prompt: '\n' }, /Tell the agent what to do/],
  ]
  for (const [form, sentence] of cases) assert.throws(() => read(form), sentence)
})

test('what is unknown gets its usual value, and what the mode or action does not use is dropped', () => {
  const form = {
    name: ' ',
    mode: 'x',
    every: 5,
    action: 'x',
    number: '3',
    skillId: 'free',
    prompt: 'buy',
    selector: 7,
  }
  assert.deepEqual(JSON.parse(JSON.stringify(read(form))), {
    name: 'Watcher',
    url: 'HTTP://shop.test',
    selector: '',
    selectorText: '',
    mode: 'changes',
    text: '',
    number: null,
    every: 60,
    action: 'notify',
  })
  for (const [typed, number] of Object.entries({
    '12.5 euros': 12.5,
    '99,20': 99.2,
    '1.299 €': 1299,
    '-5': -5,
  }))
    assert.equal(read({ mode: 'below', number: typed }).number, number)
  for (const [selectorText, number] of Object.entries({ '1.299 €': 1000, '1,049 €/l': 1 }))
    assert.equal(read({ mode: 'below', number: '1.000', selectorText }).number, number)
})
