import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Skill, SkillStep } from '../../messages/skills.ts'
import { describeStep, handoffPrompt, skillSummary } from './texts.ts'
import { fingerprint } from './told.ts'

const el = { tag: 'input', name: 'q', ph: 'Search' }

test('a label leaves out the query of an address and the end of a long text', () => {
  const cases: [SkillStep, string][] = [
    [{ t: 'navigate', url: 'https://ada:pw@shop.test:81/cart/?token=1#top' }, 'Open shop.test:81/cart'],
    [{ t: 'navigate', url: 'http://' }, 'Open http://'],
    [{ t: 'type', el, value: 'a'.repeat(40) }, `Type "${'a'.repeat(40)}" in "Search"`],
    [{ t: 'type', el, value: 'a'.repeat(41) }, `Type "${'a'.repeat(40)}..." in "Search"`],
    [{ t: 'click' } as SkillStep, 'Click an element'],
  ]
  for (const [step, label] of cases) assert.equal(describeStep(step), label)
})

test('a name that a sensitive step uses is asked once, and its value never reaches the agent', () => {
  const steps: SkillStep[] = [
    { t: 'type', el, param: 'Code' },
    { t: 'type', el, param: 'constructor' },
    { t: 'type', el, param: 'Code', sensitive: true },
  ]
  const skill = { name: 'Pay', steps } as Skill
  const { params, sensitive } = skillSummary(skill)
  assert.deepEqual([params, sensitive], [['Code', 'constructor'], ['Code']])
  const lines = handoffPrompt(skill, { failedAt: 1, error: 'gone' }, { Code: '775533' }).split('\n')
  assert.deepEqual(lines.slice(3, 6), [
    '[done] 1. Type your "Code" in "Search"',
    '[failed here] 2. Type your "constructor" in "Search"',
    '[to do] 3. Ask for "Code" and type it (ask the user for this value; it is not saved)',
  ])
})

test('whoever takes over hears the whole of a text, and where it went', () => {
  const area = { tag: 'textarea', aria: 'Notes' }
  const long = `${'Tea, '.repeat(9)}milk`
  const steps: SkillStep[] = [
    { t: 'type', el: area, param: 'Text', over: fingerprint('') },
    { t: 'type', el: area, value: long },
    { t: 'type', el: area, value: 'Trea', over: fingerprint('Tea') },
  ]
  const skill = { name: 'List', steps } as Skill
  const notes = handoffPrompt(skill, { failedAt: 0, error: 'gone' }, { Text: 'Rice' })
    .split('\n')
    .slice(3, 6)
    .map(line => line.replace(/.*?"Notes"/, ''))
  assert.deepEqual(notes, [
    ' (value: "Rice") (the field was empty then: keep what the page holds there today)',
    ` (value: "${long}")`,
    ' (only a part of this was mine: keep what the page holds there today)',
  ])
})

test('whoever takes over hears which of the like controls was meant', () => {
  const cell = { row: 'Beta\nOpen', spot: '3/4 1/1\nTue', group: 'June 2027' }
  const skill = {
    name: 'Hours',
    steps: [{ t: 'click', el: { tag: 'button', text: 'Add', ...cell } }],
  } as Skill
  assert.match(
    handoffPrompt(skill, { failedAt: 0, error: 'gone' }, {}),
    /1\. Click "Add" beside "Beta, Open" in "Tue" under "June 2027"\n/,
  )
})
