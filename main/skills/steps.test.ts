import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { SkillStep } from '../../messages/skills.ts'
import { addStep, cleanStep, STEP_LIMIT } from './steps.ts'

const LONG_ADDRESS = `https://shop.test/?${'a'.repeat(9000)}`
const el = { tag: 'input', css: '#a' }

test('a step is rebuilt from what may be kept of it', () => {
  const cases: [sent: unknown, askFor: unknown, kept: SkillStep | undefined][] = [
    [{ t: 'navigate', url: 'javascript:alert(1)' }, '', undefined],
    [{ t: 'navigate', url: LONG_ADDRESS }, '', { t: 'navigate', url: LONG_ADDRESS }],
    [{ t: 'click', el: { css: '#a' } }, '', undefined],
    [{ t: 'drag', el }, '', undefined],
    [{ t: 'key', key: 'Delete' }, '', { t: 'key', key: 'Enter' }],
    [{ t: 'login', el, value: 'hunter2' }, '', { t: 'login' }],
    [{ t: 'click', el: { ...el, id: '', name: 4, value: 'x' } }, '', { t: 'click', el }],
    [{ t: 'type', el, value: 'ada' }, '  ', { t: 'type', el, value: 'ada' }],
    [{ t: 'type', el, value: 'ada' }, ' User ', { t: 'type', el, param: 'User' }],
    [
      { t: 'type', el, value: '1234', sensitive: 1 },
      'Pin',
      { t: 'type', el, sensitive: true, param: 'Code' },
    ],
  ]
  for (const [sent, askFor, kept] of cases) assert.deepEqual(cleanStep(sent, askFor), kept)
})

test('only neighbours merge: the texts of one field, the choices in one list, and logins', () => {
  const typed = (css: string, value: string): SkillStep => ({ t: 'type', el: { ...el, css }, value })
  const chosen = (css: string, value: string): SkillStep => ({
    t: 'select',
    el: { tag: 'select', css },
    value,
  })
  const login: SkillStep = { t: 'login' }
  const steps: SkillStep[] = []
  const texts = [typed('#a', '1'), typed('#a', '2'), typed('#b', '3'), typed('#a', '4')]
  const choices = [chosen('#c', 'S'), chosen('#c', 'M'), chosen('#d', 'M')]
  for (const step of [...texts, ...choices, login, login]) addStep(steps, step)
  assert.deepEqual(steps, [...texts.slice(1), ...choices.slice(1), login])

  for (let count = 0; count < STEP_LIMIT; count++) addStep(steps, { t: 'click', el })
  assert.equal(steps.length, STEP_LIMIT)
})
