import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { SkillStep } from '../../messages/skills.ts'
import { addStep, cleanStep, laterSteps, STEP_LIMIT, withoutToday, withToday } from './steps.ts'

const LONG_ADDRESS = `https://shop.test/?${'a'.repeat(9000)}`
const el = { tag: 'input', css: '#a' }

test('a step is rebuilt from what may be kept of it', () => {
  const cases: [sent: unknown, askFor: unknown, kept: SkillStep | undefined][] = [
    [{ t: 'navigate', url: 'javascript:alert(1)' }, '', undefined],
    [{ t: 'navigate', url: LONG_ADDRESS }, '', { t: 'navigate', url: LONG_ADDRESS }],
    [{ t: 'click', el: { css: '#a' } }, '', undefined],
    [{ t: 'drag', el }, '', undefined],
    [{ t: 'key', key: 'Delete' }, '', { t: 'key', key: 'Enter' }],
    [{ t: 'key', button: 'Log in' }, '', { t: 'key', key: 'Enter', button: 'Log in' }],
    [{ t: 'key', button: 'Pay Ada' }, '', { t: 'key', key: 'Enter' }],
    [{ t: 'login', el, value: 'hunter2' }, '', { t: 'login' }],
    [{ t: 'click', el: { ...el, id: '', name: 4, value: 'x' } }, '', { t: 'click', el }],
    [{ t: 'type', el, value: 'ada' }, '  ', { t: 'type', el, value: 'ada' }],
    [{ t: 'type', el, value: 'ada' }, ' User ', { t: 'type', el, param: 'User' }],
    [{ t: 'type', el, value: 'ada', over: 'adam' }, 'User', { t: 'type', el, param: 'User' }],
    [{ t: 'type', el, value: 'x', adds: 'after' }, 'Line', { t: 'type', el, param: 'Line', adds: 'after' }],
    [
      { t: 'type', el, value: '1234', sensitive: 1 },
      'Pin',
      { t: 'type', el, sensitive: true, param: 'Code' },
    ],
  ]
  for (const [sent, askFor, kept] of cases) assert.deepEqual(cleanStep(sent, askFor), kept)
})

test('a replay can go on behind a banner about cookies or the sign-in that begins it, and leaves out nothing else', () => {
  const open: SkillStep = { t: 'navigate', url: 'https://shop.test/' }
  const login: SkillStep = { t: 'login' }
  const name: SkillStep = { t: 'type', el, value: 'ada' }
  const enter: SkillStep = { t: 'key', key: 'Enter' }
  const click = (text: string, more = {}): SkillStep => ({ t: 'click', el: { tag: 'button', text }, ...more })
  const stay = click('Stay', { on: true })
  const [buy, pay] = [click('Buy'), click('Pay')]
  const [signIn, accept] = [click('Anmelden'), click('Accept')]
  const bought = click('Buy', { pastBanner: true })
  const cases: [steps: SkillStep[], index: number, later: number[]][] = [
    [[open, login, signIn, buy], 1, [3]],
    [[open, name, stay, login, stay, signIn, buy], 1, [6]],
    [[open, signIn, login, signIn, buy], 1, [4]],
    [[open, click('Log in', { on: true }), login, enter, buy], 1, [4]],
    [[open, name, login, { ...enter, button: 'Log in' }, buy], 1, [4]],
    [[open, login, signIn], 1, [3]],
    // Somebody else may be signed in.
    [[open, name, login, signIn], 1, []],
    // Begun, it has to be ended.
    [[open, signIn, login, signIn, buy], 2, []],
    [[open, buy, login, signIn, pay], 2, []],
    // The amount and the password of a payment.
    [[open, name, login, pay, buy], 1, []],
    [[open, name, login, enter, buy], 1, []],
    [[open, pay, login, pay, buy], 1, []],
    [[open, accept, bought], 1, [2]],
    [[open, accept, { ...login, pastBanner: true }, signIn, buy], 1, [2, 4]],
    [[open, login, signIn, accept, bought], 1, [3, 4]],
    [[open, accept, buy], 1, []],
  ]
  for (const [steps, index, later] of cases) assert.deepEqual(laterSteps(steps, index), later)
})

test('only neighbours merge: the texts of one field, the choices in one list, and logins', () => {
  const typed = (css: string, value: string, row = 'Tea'): SkillStep => ({
    t: 'type',
    el: { ...el, css, row, text: value },
    value,
  })
  const chosen = (css: string, value: string): SkillStep => ({
    t: 'select',
    el: { tag: 'select', css },
    value,
  })
  const login: SkillStep = { t: 'login' }
  const steps: SkillStep[] = []
  const texts = [
    typed('#a', '1'),
    typed('#a', '2'),
    typed('#b', '3'),
    typed('#a', '4'),
    typed('#a', '5', 'Pot'),
  ]
  const choices = [chosen('#c', 'S'), chosen('#c', 'M'), chosen('#d', 'M')]
  for (const step of [...texts, ...choices, login, login]) addStep(steps, step)
  assert.deepEqual(steps, [...texts.slice(1), ...choices.slice(1), login])

  for (let count = 0; count < STEP_LIMIT; count++) addStep(steps, { t: 'click', el })
  assert.equal(steps.length, STEP_LIMIT)
})

test('the page of today is that of the day of the replay, but an article stays where it is', () => {
  // As Sweden writes a date.
  const today = new Date().toLocaleDateString('sv')
  const day = '{yyyy}-{mm}-{dd}'
  const cases = [
    [`https://a.test/day/${today}`, `https://a.test/day/${day}`],
    [`https://a.test/?date=${today}&view=day`, `https://a.test/?date=${day}&view=day`],
    [`https://a.test/${today}/tea-is-back`],
    [`https://a.test/?from=${today}&to=2099-01-01`],
    ['https://a.test/day/2020-01-01'],
  ]
  for (const [url = '', kept = url] of cases) {
    assert.equal(withoutToday(url), kept)
    assert.equal(withToday(kept), url)
  }
})
