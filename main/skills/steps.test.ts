import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { SkillStep } from '../../messages/skills.ts'
import { keptSteps } from './keptSteps.ts'
import {
  addStep,
  cleanStep,
  laterSteps,
  mayDecline,
  STEP_LIMIT,
  withoutToday,
  withToday,
  withValues,
} from './steps.ts'
import { fingerprint } from './told.ts'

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

test('what later steps say of a value that is asked each time follows the value, which is kept nowhere', () => {
  const later = {
    tag: 'a',
    text: 'Open A-10 (1)',
    group: 'Order A-10 (1)\nA-10 (12)',
    href: '/?q=A-10+(1)',
    thing: '/A-10+(1)',
  }
  const steps = [
    { t: 'type', el, value: 'A-10 (1)' },
    { t: 'click', el: later, declines: ['Call A-10 (1)?'] },
    { t: 'type', el, value: 'A-10 (1) is ready, A-10 (12) is not.' },
  ]
  const [typed, click, note] = keptSteps(steps.map((step, index) => ({ step, askFor: ['Order'][index] })))
  assert.deepEqual(typed, { t: 'type', el, param: 'Order' })
  const kept = { tag: 'a', text: 'Open {Order}', group: 'Order {Order}\nA-10 (12)' }
  assert.deepEqual(click, { t: 'click', el: kept, declines: ['Call {Order}?'] })
  const run = withValues(click!, { Order: '$& {Order}' })
  assert.deepEqual(run, {
    t: 'click',
    el: { ...kept, text: 'Open $& {Order}', group: 'Order $& {Order}\nA-10 (12)' },
    declines: ['Call $& {Order}?'],
  })
  assert.deepEqual(withValues(note!, { Order: 'B-7' }), {
    t: 'type',
    el,
    value: 'B-7 is ready, A-10 (12) is not.',
  })
})

test('a typed text names who is asked for, or leaves the naming to the agent', () => {
  const option = { t: 'click', el: { tag: 'li', text: 'Anna Berg' } }
  const cases: [asked: string, typed: string, kept: string, isMentioned?: true][] = [
    ['Anna Berg', 'Call Anna Berg', 'Call {Who}'],
    ['Anna Berg', 'Call anna berg', 'Call anna berg', true],
    ['Will', 'We will call Will', 'We will call {Who}'],
    ['Jo', 'Hi Jo', 'Hi Jo', true],
    ['Desk lamp', 'Your lamp is here', 'Your lamp is here', true],
    ['250', 'Of 1,250 euros 250 are due', 'Of 1,250 euros {Who} are due'],
    ['1250', 'Please pay 1,250 euros', 'Please pay 1,250 euros', true],
    ['Anna Berg', 'Hi Anna, thanks', 'Hi Anna, thanks', true],
    ['Anna', 'Dear Anna Berg', 'Dear Anna Berg', true],
    ['Anna', 'anna.b@shop.test', 'anna.b@shop.test', true],
    ['anna.b@shop.test', 'Hi Anna, thanks', 'Hi Anna, thanks', true],
    ['berg', 'Dear Mrs Berg', 'Dear Mrs Berg', true],
    ['Order', 'in order to help', 'in order to help'],
    ['2026-05-03', 'See you on May 3', 'See you on May 3', true],
    ['2026-05-03', 'bis Sonntag', 'bis Sonntag', true],
    ['2026-05-03', 'Room 3, from 3:03', 'Room 3, from 3:03'],
    ['1200', '1200', '1200'],
  ]
  for (const [asked, typed, value, isMentioned] of cases) {
    const texts = [
      { t: 'type', el, value: typed },
      { t: 'type', el: { tag: 'input' }, value: asked },
    ]
    const [step] = keptSteps([...texts, option].map((step, index) => ({ step, askFor: ['', 'Who'][index] })))
    const mentions = isMentioned && { mentions: { Who: fingerprint(asked) } }
    assert.deepEqual(step, { t: 'type', el, value, ...mentions })
  }
})

test('a text that was asked for leads to nobody whom only the recorded one has found', () => {
  const option = { tag: 'div', role: 'option', id: 'first', text: 'Anna Berg' }
  const remove = { tag: 'button', text: 'Remove', row: 'Anna Berg' }
  const steps = [{ t: 'type', el, value: 'ann' }, ...[option, remove].map(each => ({ t: 'click', el: each }))]
  const kept = keptSteps(steps.map((step, index) => ({ step, askFor: ['Who'][index] })))
  assert.deepEqual(
    kept.slice(1).map(step => 'el' in step && step.el),
    [
      { tag: 'div', role: 'option', text: '{Who}', chosenFor: '{Who}' },
      { tag: 'button', text: 'Remove', row: '{Who}' },
    ],
  )
})

test('only a recorded no lets a replay go on, whatever numbers and values it is about today, and no code is kept', () => {
  const steps = [
    { step: { t: 'type', el, value: 'Ada 7' }, askFor: 'Line 1' },
    { step: { t: 'click', el, declines: ['Copy for Ada 7?', '1,200 use K7F-QX. Wait?'] } },
  ]
  const [, click] = keptSteps(steps.map(each => ({ askFor: undefined, ...each })))
  assert.deepEqual(click?.declines, ['Copy for {Line 1}?', 'use Wait?'])
  const today = withValues(click!, { 'Line 1': 'Bo-9 Li' })
  const cases: [SkillStep, question: string, isPassed: boolean][] = [
    [today, 'Copy for Bo-9 Li?', true],
    [today, 'Copy for Ada 7?', false],
    [today, '35 use QT4. Wait?', true],
    [today, 'Delete it?', false],
    [{ t: 'click', el }, 'Delete it?', false],
    // As older skills have it.
    [{ t: 'click', el, declines: true }, 'Delete it?', true],
  ]
  for (const [step, question, isPassed] of cases) assert.equal(mayDecline(step, question), isPassed, question)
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
    [[open, login, signIn], 1, []],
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
