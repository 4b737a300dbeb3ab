import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { SkillStep } from '../../messages/skills.ts'
import { withoutSecrets } from './secrets.ts'

const CARD = '4000056655665556'
const KEY = `Ab1${'x9Yz'.repeat(40)}`
const el = { tag: 'input', label: 'Field' }

test('what a page says of a secret is left out, however it writes that', () => {
  const cases: [entered: string, said: string, kept: string][] = [
    [CARD, 'Pay with 4000 0566 5566 5556', 'Pay with …'],
    ['4000 0566 5566 5556', `Card ${CARD}, Anna`, 'Card …, Anna'],
    ['Tulip-2027!', 'Password: Tulip-2027! (new)', 'Password: …! (new)'],
    // Cut off by the page's script.
    [KEY, `Key ${KEY.slice(0, 99)}`, 'Key …'],
    ['937', 'Code 937 of 19370', 'Code … of 19370'],
    ['', 'New key: sk_live_4eC39HqLyjWDarjt', 'New key: …'],
    ['12', 'Room 12', 'Room 12'],
    ['admin', 'Admin', 'Admin'],
    // In the address of a link.
    ['Tulip&4000/0566 Zq', '/next?pw=Tulip%264000%2F0566+Zq&at=1', '/next?pw=…&at=1'],
    ["Tulip'4000/0566 Zq", "#k=Tulip'4000%2F0566%20Zq", '#k=…'],
    ['Tulip&4000/0566 Zq', '/next?pw=Tulip%264000/0566%20Zq&at=1', '/next?pw=…&at=1'],
    [
      'Tulip&4000/0566 Zq',
      '/in?next=%2F%3Fpw%3DTulip%25264000%252F0566%2BZq%26at%3D1',
      '/in?next=%2F%3Fpw%3D…%26at%3D1',
    ],
    ['Grün%20-4000-Zß', '/?pw=Gr%C3%BCn%2520-4000-Z%c3%9F', '/?pw=…'],
  ]
  for (const [entered, text, kept] of cases) {
    const step: SkillStep = { t: 'click', el: { tag: 'button', text }, says: [text] }
    assert.deepEqual(withoutSecrets([step], [entered]), [
      { t: 'click', el: { tag: 'button', text: kept }, says: [kept] },
    ])
  }
})

test('a row is known by its other lines, and a short code changes no address', () => {
  const row = `Card ${CARD}\n4000\n0566\n5566\n5556\nCode 937\nTotal`
  const step = (row: string, href: string): SkillStep => ({
    t: 'click',
    el: { tag: 'a', css: '#row-937', href, row },
  })
  assert.deepEqual(withoutSecrets([step(row, `/937?card=${CARD}`)], [CARD, '937']), [
    step('…\n…\n…\n…\n…\nCode …\nTotal', '/937?card=…'),
  ])
})

test('a field with a secret is asked for at each run, whatever it is called', () => {
  const type = (value: string): SkillStep => ({ t: 'type', el, value, over: value })
  const asked = { t: 'type', el, sensitive: true, param: 'Field' }
  const cases: [typed: string[], asked: boolean][] = [
    [['4000 0566 5566 5556'], true],
    [['My card is 4000.0566.5566.5556 11/31'], true],
    [['3782 822463 10005'], true],
    [['4000', '0566', '5566', '5556'], true],
    [['3782', '822463', '10005'], true],
    [['Tulip-2027'], true],
    // An order, the number of a phone and that of its device, and an article.
    [['4000056655665557'], false],
    [['+4915123456789012'], false],
    [['356938035643809'], false],
    [['4006381333931'], false],
    [['1999', '2027'], false],
  ]
  for (const [typed, isAsked] of cases) {
    const steps = typed.map(type)
    assert.deepEqual(
      withoutSecrets(steps, ['Tulip-2027']),
      isAsked ? steps.map(() => asked) : steps,
      typed[0],
    )
  }
})
