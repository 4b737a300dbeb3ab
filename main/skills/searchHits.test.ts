import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { SkillStep } from '../../messages/skills.ts'
import { keptSteps } from './keptSteps.ts'
import { isAskedFor, kindOfNews, ofToday } from './searchHits.ts'

const el = { tag: 'input', type: 'search', label: 'Number' }

test('whom a search has found is the one who is asked for if the page says so where it did at the recording', () => {
  const cases: [recorded: string, value: string, now: string, asked: string, isHit: boolean][] = [
    ['lamp|order|1041|total|89', '1041', 'chair|order|1042|total|155', '1042', true],
    ['lamp|order|1041|total|89', '1041', 'chair|order|1042|total|155', '155', false],
    ['lamp|order|1041|total|89', '1041', 'chair|gift|order|1042|total|155', '1042', true],
    ['order no. 1041, total 89', '1041', 'order no. 1042, total 155', '1042', true],
    ['order no. 1041, total 89', '1041', 'order no. 1042, total 155', '155', false],
    ['paid €1,041', '1041', 'paid €1,550', '1550', true],
    ['mail: ann@shop.test', 'ann@shop.test', 'vip|mail: bob@shop.test', 'bob@shop.test', true],
    ['ann berg|ann@shop.test', 'ann', 'cy lund|cy@shop.test', 'cy lund', true],
    ['ann berg (4711)', '4711', 'bob stone (4712)', '4712', true],
    ['ann berg|ann@shop.test', 'ann@shop.test', 'bob stone|bob@shop.test', 'bob@shop.test', true],
    ['ann berg|ann@shop.test', 'ann@shop.test', 'joann fox|joann@shop.test', 'ann@shop.test', false],
    ['lamp|1041|total|89', '1041', 'chair|1042|total|155', '155', false],
    ['1041|89', '1041', '1042|155', '155', false],
    ['order 1041|89 eur', '1041', 'order 155.12|89 eur', '155', false],
    // The page repeats what was searched for.
    ['1 found for “ann”|ann|vip', 'ann', '1 found for “cy”|cy|vip', 'cy', true],
    ['1 found for “ann”|ann|vip', 'ann', '1 found for “john”|jon|vip', 'john', false],
    ['“ann”: order of ann', 'ann', '“john”: order of jon', 'john', false],
    ['results for 1041|order|1041|total|89', '1041', 'results for 155|order|1042|total|155', '155', false],
    // Another number stands right behind or below.
    ['order 1041|89 eur', '1041', 'order 1042|155 eur', '155', false],
    ['order 1041|89 eur', '1041', 'order 1550|300 eur|gift', '1550', true],
    ['order 1041 · €89', '1041', 'order 1042 · €155', '155', false],
    ['no. 4711|53111 bonn', '4711', 'no. 4712|10115 berlin', '10115', false],
    ['from|53111 bonn|to|53113 bonn', '53111', 'from|10115 bonn|to|10117 bonn', '10117', false],
    // Not each of them has a company.
    ['ann|acme ltd|4711|53111', '4711', 'bob|4712|10115', '10115', false],
    ['ann|acme ltd|4711|53111', '4711', 'cy|hooli inc|4713|20095', '4713', true],
    ['pro|ann berg|eve hall', 'ann berg', 'cy lund|tim fox', 'tim fox', false],
  ]
  for (const [recorded, value, now, asked, isHit] of cases) {
    const about = [recorded.split('|')]
    const search = { step: { t: 'type', el, value }, askFor: 'Number' }
    const click = { step: { t: 'click', el: { tag: 'button', text: 'Refund' }, about, news: 0 } }
    const [, kept] = keptSteps([search, { ...click, askFor: undefined }])
    assert.equal(isAskedFor(kept!, [], [now.split('|')], { Number: asked }), isHit, `${now}: ${asked}`)
  }
})

test('a number that the texts nearby did not say is one of something else there, and the whole page has to say it', () => {
  const order = [[], [], ['total 89'], ['order 1041', 'total 89']]
  const unnumbered = [['ann'], [], ['total 89'], ['results for 1041', 'ann', 'total 89']]
  const searchBar = [['ann'], [], ['search: 1041'], ['ann', 'total 89', 'search: 1041']]
  const cases: [about: string[][], value: string, now: string[][], asked: string, isHit: boolean][] = [
    [order, '1041', [[], [], ['total 155'], ['order 1042', 'total 155']], '1042', true],
    [order, '1041', [[], [], ['total 155'], ['order 1042', 'total 155']], '155', false],
    [
      unnumbered,
      '1041',
      [['bob'], [], ['total 155'], ['results for 1042', 'bob', 'total 155']],
      '1042',
      true,
    ],
    [unnumbered, '1041', [['bob'], [], ['total 155'], ['results for 155', 'bob', 'total 155']], '155', false],
    [unnumbered.slice(0, 3), '1041', [['bob'], [], ['total 155']], '155', false],
    [[['results for 1041', 'total 89']], '1041', [['results for 155', 'total 155', 'gift']], '155', false],
    [
      [['order 1041', 'order 1041 was placed', 'ann']],
      '1041',
      [['order 1042', 'order 1042 was placed', 'order 1042 was paid', 'bob']],
      '1042',
      true,
    ],
    // Beside the button, the page only repeats what was searched for.
    [searchBar, '1041', [['bob'], [], ['search: 1042'], ['bob', 'total 155', 'search: 1042']], '1042', true],
    [searchBar, '1041', [['bob'], [], ['search: 155'], ['bob', 'total 155', 'search: 155']], '155', false],
    // Whoever pays can be who gets it, too, and a first name was only begun.
    [
      [['bill to', 'ann', 'ship to', 'eve']],
      'ann',
      [['bill to', 'bob', 'ship to', 'bob', 'gift']],
      'bob',
      true,
    ],
    [[['anna berg'], [], ['vip']], 'ann', [['cy lund'], [], ['vip']], 'cy lund', true],
  ]
  for (const [about, value, now, asked, isHit] of cases) {
    const search = { step: { t: 'type', el, value }, askFor: 'Number' }
    const click = { t: 'click', el: { tag: 'button', text: 'Refund' }, about, news: 0 }
    const [, kept] = keptSteps([search, { step: click, askFor: undefined }])
    assert.equal(isAskedFor(kept!, [], now, { Number: asked }), isHit, `${now.join('|')}: ${asked}`)
  }
})

test('a card that says what is asked for can be that of somebody else, and a row with a column for it is not', () => {
  const order = 'Found by “1041”|Ann|Order 1041|Total €89'
  const mail = 'Results for “ann@shop.test”|Ann|ann@shop.test|Assistant: eve@shop.test'
  const cases: [card: string, value: string, now: string, asked: string, isHit: boolean][] = [
    [order, '1041', 'found by “1042”|bob|order 1042|total €155', '1042', true],
    [order, '1041', 'found by “155”|bob|order 1042|total €155', '155', false],
    ['Found by “1041”|Ann|Total €89', '1041', 'found by “1042”|bob|total €155', '1042', true],
    ['Found by “1041”|Ann|Total €89', '1041', 'found by “155”|bob|total €155', '155', false],
    [
      mail,
      'ann@shop.test',
      'results for “bob@a.test”|bob|bob@a.test|assistant: tim@a.test',
      'bob@a.test',
      true,
    ],
    [
      mail,
      'ann@shop.test',
      'results for “tim@a.test”|bob|bob@a.test|assistant: tim@a.test',
      'tim@a.test',
      false,
    ],
  ]
  const keep = (card: string, value: string, place: string) => {
    const lines = card.split('|')
    const row = { row: 'Ann', up: '1', own: lines.join('\n'), places: lines.map(() => place).join('\n') }
    const about = [[], [], lines.map(line => line.toLowerCase())]
    const click = { t: 'click', el: { tag: 'button', text: 'Delete', ...row }, about, news: 2 }
    const search = { step: { t: 'type', el, value }, askFor: 'Number' }
    return keptSteps([search, { step: click, askFor: undefined }])[1]!
  }
  for (const [card, value, now, asked, isHit] of cases)
    assert.equal(
      isAskedFor(keep(card, value, '1/1 1/4'), [], [[], [], now.split('|')], { Number: asked }),
      isHit,
      `${now}: ${asked}`,
    )
  assert.equal(keep('Ann|1041|€89', '1041', '2/3 1/1').saidAt, undefined)
})

test('a row that begins with the number says it nowhere else, unless it did so at the recording', () => {
  const cases: [recorded: string, now: string, asked: string, isHit: boolean][] = [
    ['3004|dora|€412', '3002|bob|€155', '3002', true],
    ['3004|dora|€412', '155|bob|€155', '155', false],
    ['3004|dora|€412', '155|bob|155', '155', false],
    ['3004|dora|€412.00', '3002|bob|€155.00', '3002', true],
    ['3004|dora|€412.00', '155|bob|€155.00', '155', false],
    ['3004|dora|1.412,50 €', '1155|bob|1.155,50 €', '1155', false],
    ['3004|dora|invoice 3004', '3002|bob|gift|invoice 3002', '3002', true],
    // The place in the list stands before it.
    ['1|3004|dora|€412|paid', '2|3002|€155|bob', '3002', true],
    // A note beside the button can come and go. Then it is all that stands near that.
    ['3004|dora|€412', 'overdue', '3002', true],
    ['overdue', '3002|bob|€155', '3002', true],
    ['overdue', '155|bob|€155', '155', false],
  ]
  const row = { row: '3004\nDora', up: '2' }
  const steps = [
    { t: 'click', el: { tag: 'button', text: 'Refund', ...row } },
    { t: 'select', el: { tag: 'select', text: 'Open Paid', ...row }, value: 'Paid' },
    { t: 'type', el: { tag: 'input', ...row }, value: '7' },
    { t: 'click', el: { tag: 'tr', text: '3004 Dora' } },
  ]
  for (const [recorded, now, asked, isHit] of cases)
    for (const step of steps) {
      const search = { step: { t: 'type', el, value: '3004' }, askFor: 'Number' }
      const found = { ...step, about: [[], [], recorded.split('|')], news: 2 }
      const [, kept] = keptSteps([search, { step: found, askFor: undefined }])
      const params = { Number: asked }
      assert.equal(isAskedFor(ofToday(kept!, params), [], [[], [], now.split('|')], params), isHit, now)
    }
})

test('a search that finds nobody leaves who was there, whatever the page says of it', () => {
  const cases: [before: string, now: string, isHit: boolean][] = [
    ['cy', 'bob', true],
    ['cy', 'cy', false],
    ['cy', 'cy|no results', false],
    ['cy (4713)', 'bob (4712)', true],
    ['cy|search: 4713', 'bob|search: 4712', true],
    ['cy|search: 4713', 'cy|search: 4712', false],
    ['cy', '', false],
    ['', 'bob', true],
  ]
  const step: SkillStep = { t: 'click', el, news: 0, foundBy: { Number: '' } }
  const linesOf = (text: string) => text.split('|').filter(Boolean)
  for (const [before, now, isHit] of cases)
    assert.equal(
      isAskedFor(step, [linesOf(before)], [linesOf(now)], { Number: '4712' }),
      isHit,
      `${before} ${now}`,
    )
  // Older skills don't know where the page said it.
  assert.equal(isAskedFor({ ...step, about: [['Number']] }, [], [['bob (4712)']], { Number: '4712' }), false)
})

test('after a search, a step that nothing ties to it is done to no other thing until one that it has found was worked on', () => {
  const marks = { isMarked: false, isOnly: true, isFruitless: false }
  const peers = { list: '', names: ['Open', 'Solved'], ...marks }
  const state = { t: 'select', el: { tag: 'select', label: 'State' }, value: 'Solved', peers }
  const solve = { t: 'click', el: { tag: 'button', text: 'Solve' }, peers }
  const near = (...lines: string[]) => [['new laptop'], [], lines]
  const link = { t: 'click', el: { tag: 'a', text: 'Help', href: '/help' }, peers }
  const named = { t: 'click', el: { tag: 'a', text: 'T-312' }, peers }
  const inRow = { ...solve, el: { ...solve.el, row: 'New laptop\nT-312', up: '1' } }
  const cases: [steps: object[], now: string[][], isRun: boolean][] = [
    [[{ ...state, about: near('open') }], near('open'), false],
    [[{ ...solve, about: near('open') }], near('open'), false],
    [[link, solve], near('open'), false],
    [[{ ...solve, peers: undefined, about: near('t-312') }, solve], near('open'), false],
    [[{ ...solve, about: near('t-312 from cy') }], near('t-311 from bob'), true],
    [[{ ...solve, about: near('t-312 from cy') }], near('t-310 from ann'), false],
    // The number can stand only far from the button.
    [
      [{ ...solve, about: [...near('open'), ['t-312 from cy']] }],
      [...near('open'), ['t-311 from bob']],
      true,
    ],
    [
      [{ ...solve, about: [...near('open'), ['t-312 from cy']] }],
      [...near('open'), ['t-310 from ann']],
      false,
    ],
    [[named, solve], near('open'), true],
    [[inRow, solve], near('open'), true],
    [[{ ...solve, about: near('t-312 from cy') }, state], near('open'), true],
    [[{ ...solve, peers: undefined }], near('open'), true],
    [[{ ...solve, el: { tag: 'button', text: 'Search' } }], near('open'), true],
    [[link], near('open'), true],
  ]
  for (const [steps, now, isRun] of cases) {
    const search = {
      step: { t: 'type', el: { tag: 'input', type: 'search' }, value: 'T-312' },
      askFor: 'Ticket',
    }
    const last = keptSteps([search, ...steps.map(step => ({ step, askFor: undefined }))]).at(-1)!
    assert.equal(isAskedFor(last, [], now, { Ticket: 'T-311' }), isRun, JSON.stringify([steps, now]))
  }
})

test('a search has brought what the page did not say before, but for the text itself', () => {
  const search = { text: '4711', said: 'seen last: cy' }
  const cases: [about: string[][], kind: number | undefined][] = [
    [[['cy'], [], ['ann']], 2],
    [[['ann'], [], ['ann']], 0],
    [[['cy', 'search: 4711']], undefined],
  ]
  for (const [about, kind] of cases) assert.equal(kindOfNews(about, search), kind)
  assert.equal(kindOfNews([['ann']], undefined), undefined)
})
