import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { SkillStep, TypeStep } from '../../messages/skills.ts'
import { keptSteps } from './keptSteps.ts'
import { askedNames, mayDecline, withValues } from './steps.ts'
import { fingerprint } from './told.ts'

const el = { tag: 'input', css: '#a' }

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
  ]
  const [typed, click] = keptSteps(steps.map((step, index) => ({ step, askFor: ['Order'][index] })))
  assert.deepEqual(typed, { t: 'type', el, param: 'Order' })
  const kept = { tag: 'a', text: 'Open {Order}', group: 'Order {Order}\nA-10 (12)' }
  assert.deepEqual(click, { t: 'click', el: kept, declines: ['Call {Order}?'] })
  const run = withValues(click!, { Order: '$& {Order}' })
  assert.deepEqual(run, {
    t: 'click',
    el: { ...kept, text: 'Open $& {Order}', group: 'Order $& {Order}\nA-10 (12)' },
    declines: ['Call $& {Order}?'],
  })
})

test('nothing of a text that is asked each time is kept, however the page repeats it, and its lines are followed', () => {
  const text = '# Secret plan\n\nlet key = 4711; run(key, 22)\n- Milk'
  const cases: [said: string, kept: string, today: string][] = [
    ['Edit Secret plan', 'Edit {Text:1}', 'Edit Lion'],
    ['Secret plan\nWiki\nMilk', '{Text:1}\nWiki\n{Text:4}', 'Lion\nWiki\n{Text:4}'],
    ['let\nkey\n=\n4711\n; run(\n22\n)', '{Text}\n)', '# Lion\nMane\n)'],
    ['Now: let key = 4711; ru', 'Now: {Text}', 'Now: # Lion\nMane'],
    ['let key = ; run ( key, )', '{Text}, )', '# Lion\nMane, )'],
    ['Save the plan', 'Save the plan', 'Save the plan'],
  ]
  for (const [said, kept, today] of cases) {
    const later = { tag: 'h2', id: 'new-secret-plan', href: '/posts/Secret-plan-2', title: said }
    const [, click] = keptSteps([
      { step: { t: 'type', el, value: text }, askFor: 'Text' },
      { step: { t: 'click', el: later }, askFor: undefined },
    ])
    assert.deepEqual(click, { t: 'click', el: { tag: 'h2', title: kept } })
    assert.deepEqual(withValues(click!, { Text: '# Lion\nMane' }), {
      t: 'click',
      el: { tag: 'h2', title: today },
    })
  }
})

test('a text that is not asked for stays as it was typed, whatever it has in common with one that is', () => {
  const cases: [asked: string, typed: string, isMentioned?: true][] = [
    ['Bern', 'Bern'],
    ['Anna', 'Hi Anna', true],
    ['Spring', 'Hello {Who}, {Who:1}'],
  ]
  for (const [asked, value, isMentioned] of cases) {
    const steps = [asked, value].map(each => ({ t: 'type', el, value: each }))
    const kept = keptSteps(steps.map((step, index) => ({ step, askFor: ['Who'][index] })))
    const [, fixed] = kept
    const [name = ''] = askedNames(kept)
    assert.equal((withValues(fixed!, { [name]: 'Chur' }) as TypeStep).value, value)
    assert.equal('mentions' in fixed!, isMentioned ?? false, value)
  }
  // As older skills have it.
  const old: SkillStep = { t: 'type', el, value: 'Call {Who}' }
  assert.deepEqual(withValues(old, { Who: 'Bo' }), { ...old, value: 'Call Bo' })
})

test('each value that is asked for has a name of its own', () => {
  const asked = ['City', 'City', 'City (2)', 'x'.repeat(60), 'x'.repeat(60)]
  const steps = asked.map(askFor => ({ step: { t: 'type', el, value: 'Bern' }, askFor }))
  const names = askedNames(keptSteps([...steps, { step: { t: 'type', el, sensitive: true }, askFor: '' }]))
  assert.deepEqual(names.slice(0, 3), ['City', 'City (2)', 'City (2) (2)'])
  assert.equal(names.length, 6)
  assert.ok(names.every(({ length }) => length <= 60))
})

test('the number of what the task has made is forgotten, and no other one', () => {
  const click = (text: string, group: string, more = {}) => ({
    t: 'click',
    el: { tag: 'button', text, group, alone: 'yes', ...more },
  })
  const title = { t: 'type', el, value: 'Lamp of room 412' }
  const create = click('Create', 'New ticket')
  const cases: [before: unknown[], group: string, kept?: string][] = [
    [[title, create], 'Ticket #7\nOrder 1041', 'Ticket #{number}\nOrder {number}'],
    [[title, create, click('Add comment', 'Ticket #7')], 'Edit ticket #7', 'Edit ticket #{number}'],
    [[title, create], 'Room 412'],
    [[title, create], 'June 2027'],
    [[title, create, { t: 'click', el: { tag: 'a', text: 'Ada', href: '/ada' } }], 'Account 1041'],
    [[title, click('Create', 'Account 1041')], 'Account 1041'],
    [[create], 'Account 1041'],
  ]
  for (const [before, group, kept = group] of cases) {
    const steps = [...before, click('Close', group)]
    const last = keptSteps(steps.map(step => ({ step, askFor: undefined }))).at(-1)!
    assert.equal('el' in last && last.el.group, kept)
  }
})

test('what a task has made is left to the agent in a list, and nothing that it has found there', () => {
  const search = { ...el, type: 'search' }
  const send = { tag: 'button', text: 'Send' }
  const cases: [typed: string, target: object, isOwn: boolean, field?: typeof el, button?: string][] = [
    ['Acme', { ...send, row: 'INV-1043\nAcme' }, true],
    ['Acme', { ...send, row: 'Acme' }, false],
    ['Acme', { ...send, row: 'INV-1043\nBeta' }, false],
    ['Room 205', { ...send, row: 'Room 205' }, false],
    ['Acme', { ...send, row: 'INV-1043\nAcme' }, false, search],
    ['Acme', { tag: 'tr', text: 'INV-1043 Acme Jan 2, 2027' }, true],
    ['Acme', { tag: 'tr', text: 'Acme Jan 2, 2027' }, false],
    ['Acme', { tag: 'a', text: 'INV-1043', row: 'Acme', href: '/i/1043' }, true],
    ['Plan', { tag: 'a', text: 'Plan', href: '/p/12' }, true],
    ['Plan', { tag: 'a', text: 'Plan', href: '/p/12' }, false, search],
    ['Plan', { tag: 'a', text: 'Plan', href: '/p/12' }, false, el, 'Search'],
    ['', { tag: 'a', text: 'Plan', href: '/p/12' }, false],
  ]
  const kinds = [{ t: 'click' }, { t: 'select', value: 'Paid' }, { t: 'type', value: '7' }]
  for (const [value, target, isOwn, field = el, button = 'Create'] of cases)
    for (const askFor of [undefined, 'Who'])
      for (const kind of kinds) {
        const steps = [
          { step: { t: 'type', el: field, value }, askFor },
          { step: { t: 'click', el: { tag: 'button', text: button } }, askFor: undefined },
          { step: { ...kind, el: target }, askFor: undefined },
        ]
        assert.equal(keptSteps(steps).at(-1)?.isOwn, isOwn || undefined, JSON.stringify([kind, target]))
      }
})

test('a message that names who is asked for is left to the agent', () => {
  const option = { t: 'click', el: { tag: 'li', text: 'Anna Berg' } }
  const cases: [asked: string, typed: string, isMentioned: boolean][] = [
    ['Anna Berg', 'Call Anna Berg', true],
    ['Anna Berg', 'Call anna berg', true],
    ['Will', 'We will call Will', true],
    ['Jo', 'Hi Jo', true],
    ['Lamp in the hall is broken', 'Please fix it before the weekend.', false],
    ['Desk lamp', 'Your lamp is here', false],
    ['Invoice 2031', 'The invoice is attached. Invoice it today.', false],
    ['Invoice 2031', 'Please pay 2031 by Monday', true],
    ['8', 'We meet at 8', false],
    ['250', 'Of 1,250 euros 250 are due', true],
    ['1250', 'Please pay 1,250 euros', true],
    ['1250', 'Please pay 1.250,00 euros', true],
    ['Anna Berg', 'Hi Anna, thanks', true],
    ['Anna', 'Dear Anna Berg', true],
    ['Anna', 'Write to anna.b@shop.test', true],
    ['anna.b@shop.test', 'Hi Anna, thanks', true],
    ['berg', 'Dear Mrs Berg', true],
    ['Order', 'in order to help', false],
    ['2026-05-03', 'See you on May 3', true],
    ['2026-05-03', 'bis Sonntag', true],
    ['2026-05-03', 'Room 3, from 3:03', false],
  ]
  const area = { tag: 'textarea' }
  for (const [asked, value, isMentioned] of cases) {
    const texts = [
      { t: 'type', el: area, value },
      { t: 'type', el, value: asked },
    ]
    const [step] = keptSteps([...texts, option].map((step, index) => ({ step, askFor: ['', 'Who'][index] })))
    const mentions = isMentioned && { mentions: { Who: fingerprint(asked) } }
    assert.deepEqual(step, { t: 'type', el: area, value, ...mentions }, value)
  }
})

test('a text that was asked for leads to nobody whom only the recorded one has found', () => {
  const option = { tag: 'div', role: 'option', id: 'first', text: 'Anna Berg' }
  const remove = { tag: 'a', text: 'Remove', row: 'Anna Berg', href: '/remove/12', thing: '/people/12' }
  const steps = [{ t: 'type', el, value: 'ann' }, ...[option, remove].map(each => ({ t: 'click', el: each }))]
  const kept = keptSteps(steps.map((step, index) => ({ step, askFor: ['Who'][index] })))
  assert.deepEqual(
    kept.slice(1).map(step => 'el' in step && step.el),
    [
      { tag: 'div', role: 'option', text: '{Who}', chosenFor: '{Who}' },
      { tag: 'a', text: 'Remove', row: '{Who}' },
    ],
  )
  for (const [value, text, end] of [
    ['Anna Berg', ' · Rome', ' · '],
    ['Anna Berg', ' (Rome)', ' ( '],
    ['Anna Berg', ', Rome', ', '],
    ['Anna Berg', ' Rome', ' '],
    ['Anna', ' Berg', ''],
  ]) {
    const [, chosen] = keptSteps([
      { step: { t: 'type', el, value }, askFor: 'Who' },
      { step: { t: 'click', el: { tag: 'li', text: `${value}${text}` } }, askFor: undefined },
    ])
    const its = { tag: 'li', text: `{Who}${text}`, chosenFor: `{Who}${end}` }
    assert.deepEqual(chosen, { t: 'click', el: its })
  }
  const order = { tag: 'a', text: '50012', row: 'Anna Berg', up: '2', thing: '/people/12' }
  const [, opened] = keptSteps([
    { step: { t: 'type', el, value: '50012' }, askFor: 'Order' },
    { step: { t: 'click', el: order }, askFor: undefined },
  ])
  assert.deepEqual(opened, { t: 'click', el: { tag: 'a', text: '{Order}' } })
  const state = { tag: 'select', text: 'Open Closed', row: '50012\nAnna Berg', up: '2' }
  const line = { tag: 'tr', text: '#50012 Anna Berg' }
  const [, ...ofOrder] = keptSteps([
    { step: { t: 'type', el, value: '50012' }, askFor: 'Order' },
    { step: { t: 'select', el: state, value: 'Closed' }, askFor: undefined },
    { step: { t: 'click', el: line }, askFor: undefined },
  ])
  assert.deepEqual(ofOrder, [
    { t: 'select', el: { ...state, row: '{Order}\n…' }, value: 'Closed' },
    { t: 'click', el: { ...line, text: '#{Order} Anna Berg', chosenFor: '#{Order} ' } },
  ])
  const bill = { tag: 'button', text: 'Mail to me', row: 'December 2026', up: '2' }
  const [, mailed] = keptSteps([
    { step: { t: 'type', el, value: 'December 2026' }, askFor: 'Month' },
    { step: { t: 'click', el: { ...bill, spot: 'first' } }, askFor: undefined },
  ])
  assert.deepEqual(mailed, { t: 'click', el: { ...bill, row: '{Month}' } })
  const address = { tag: 'div', text: '5 Main Street, Berlin' }
  const [, row] = keptSteps([
    { step: { t: 'type', el, value: 'berlin main', keepsFocus: true }, askFor: 'Address' },
    { step: { t: 'click', el: address }, askFor: undefined },
  ])
  assert.deepEqual(row, { t: 'click', el: { tag: 'div', text: '{Address}', chosenFor: '{Address}' } })
})

test('a link in the row of what is asked for may have another name there if that is the title of its page', () => {
  const search = { step: { t: 'type', el, value: 'T-312' }, askFor: 'Ticket' }
  const cases: [text: string, title: string, page?: string][] = [
    ['New laptop', 'T-312: New laptop', '/t/'],
    ['Activate', 'New laptop'],
  ]
  for (const [text, title, page] of cases) {
    const link = { t: 'click', el: { tag: 'a', text, href: '/t/312', row: 'T-312\nCy Lund', up: '2' } }
    const next = { t: 'click', el: { tag: 'button', text: 'Solve' }, about: [[title.toLowerCase()]] }
    for (const after of [[{ ...link, endsAs: title }], [link, next]]) {
      const [, kept] = keptSteps([search, ...after.map(step => ({ step, askFor: undefined }))])
      assert.equal(kept?.t === 'click' && kept.el.page, page, text)
    }
  }
})

test('a thing that an asked text may have found is noted with it, unless it says that text', () => {
  const asked = { t: 'type', el, value: '4711' }
  const marks = { isMarked: true, isOnly: false, isFruitless: false }
  const peers = { list: 'ul', names: ['Anna Berg', 'Ben Cole'], ...marks }
  const click = (text: string, more = {}) => ({ t: 'click', el: { tag: 'a', text, ...more }, peers })
  const cases: [steps: object[], isNoted: boolean][] = [
    [[asked, click('Anna Berg')], true],
    [[asked, click('Details'), click('Anna Berg')], true],
    [[asked, click('Anna Berg', { group: 'Results for 4711' })], true],
    [[asked, { ...click('Find'), peers: undefined }], false],
    [[asked, click('Open', { row: '4711\nAnna Berg' })], false],
    [[asked, click('Order 4711'), click('Anna Berg')], true],
    [[asked, { t: 'navigate', url: 'https://shop.test/' }, click('News')], false],
    [[{ ...el, t: 'click' }, click('Anna Berg')], false],
  ]
  for (const [steps, isNoted] of cases) {
    const last = keptSteps(steps.map((step, index) => ({ step, askFor: ['Number'][index] }))).at(-1)!
    const { foundBy, lookups, peers: kept } = last
    const names = peers.names.map(fingerprint)
    const noted = isNoted && {
      ...{ foundBy: { Number: fingerprint('4711') }, lookups: ['Number'] },
      peers: { ...peers, names },
    }
    assert.deepEqual(foundBy && { foundBy, lookups, peers: kept }, noted || undefined, JSON.stringify(steps))
    assert.equal('peers' in last, isNoted)
  }
})

test('of the texts about a thing is kept only where they named what was searched for', () => {
  const peers = { list: '', names: [], isMarked: false, isOnly: true, isFruitless: false }
  const cases: [value: string, line: string, isNamed: boolean][] = [
    ['ann@shop.test', 'mail: ann@shop.test.', true],
    ['ann@shop.test', 'joann@shop.test', false],
    ['ann@shop.test', 'jo.ann@shop.test', false],
    ['ann berg', 'customer: ann berg', true],
    ['155', 'order a-155', true],
    ['155', 'order 1550', false],
    ['1500', 'you pay €1,500', true],
    ['12', '12 left', false],
  ]
  for (const [value, line, isNamed] of cases) {
    const click = {
      t: 'click',
      el: { tag: 'button', text: 'Block' },
      peers,
      about: [['anna berg'], [], [line]],
    }
    const steps = [{ t: 'type', el, value }, click]
    const [, kept] = keptSteps(steps.map((step, index) => ({ step, askFor: ['Who'][index] })))
    const { about, saidAt } = kept!
    assert.equal(about, undefined)
    assert.deepEqual(saidAt && [saidAt[0]?.name, saidAt[0]?.kind], isNamed ? ['Who', 2] : undefined, line)
  }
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
    // The number of a card is left out before.
    [{ t: 'click', el, declines: ['Charge …?'] }, 'Charge 4000 0566?', true],
    // As older skills have it.
    [{ t: 'click', el, declines: true }, 'Delete it?', true],
  ]
  for (const [step, question, isPassed] of cases) assert.equal(mayDecline(step, question), isPassed, question)
})
