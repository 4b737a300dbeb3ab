import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { SkillStep } from '../../messages/skills.ts'
import { keptSteps } from './keptSteps.ts'
import { Told } from './told.ts'

const el = { tag: 'button' }

/** What a page tells at the recording, and another day. */
const SAME = [
  ['Ticket #42 of Ada Low', '• Ticket #43 of Bo'],
  ['INV-2031', 'INV-2040'],
  ['1 entry in May (3)', '5 entries in May'],
  ['1 new message', '2 new messages'],
  ['1 letter sent', '2 letters sent'],
  ['1 Datei gelöscht', '3 Dateien gelöscht'],
  ['Thursday, 31 December 2026 – Diary', 'Monday – Diary'],
  ['0 failed, 24 passed', '0 failed, 31 passed'],
  ['Step 2 of 3', 'Step 2 of 4'],
]
const OTHER = [
  ['Ticket #42 of Ada Low', 'Is this a duplicate?'],
  ['Ticket #42 of Ada Low', '❌ Ticket #43 of Bo'],
  ['Approved invoice 41', 'Approve invoice 42'],
  ['Order 1002 refunded', 'Order 1003 refused'],
  ['Antrag 4711 abgeschickt', 'Antrag 4712 abgelehnt'],
  ['Tests (0 failed)', 'Tests (3 failed)'],
  ['✓ Deploy', '✕ Deploy'],
  ['230 of 230 sent', '14 of 230 sent'],
  ['100% uploaded', '34% uploaded'],
  ['Response: 200', 'Response: 503'],
]

test('a skill knows what a page says from day to day, and keeps none of it readable', () => {
  const type = { step: { t: 'type', el, value: 'Ada Low' }, askFor: 'Name' }
  for (const [cases, isKnown] of [
    [SAME, true],
    [OTHER, false],
  ] as const)
    for (const [recorded = '', today = ''] of cases) {
      const step: SkillStep = { t: 'click', el, endsAs: recorded, says: [recorded] }
      const [, kept] = keptSteps([type, { step, askFor: undefined }])
      assert.doesNotMatch(JSON.stringify(kept), /Ticket|INV|Deploy/)
      const told = new Told([], { Name: 'Bo' })
      told.begin(kept!)
      assert.equal(told.lacksWord, true)
      assert.deepEqual([told.isUsualEnd(today), told.hear(today)], [isKnown, !isKnown], today)
      assert.equal(told.lacksWord, !isKnown)
    }
})

test('a dialog is known by most of its buttons', () => {
  const cases: [left: string, answers: string, isKnown: boolean][] = [
    ['OK', 'OK', true],
    ['OK', 'OK|Cancel', false],
    ['Ada|Close', 'Ada|Bo|Like|Reply|Close', true],
    ['Remove|Pay|Coupon|Close', 'Remove|Pay|Close', true],
    ['Save|Cancel|Close', 'Delete|Cancel|Close', false],
  ]
  for (const [left, answers, isKnown] of cases) {
    const step: SkillStep = { t: 'click', el, leaves: ['', left] }
    // As older skills have it, too.
    for (const kept of [...keptSteps([{ step, askFor: undefined }]), step]) {
      const told = new Told([], {})
      told.begin(kept)
      assert.equal(told.isUsualDialog({ answers }), isKnown, `${left}: ${answers}`)
    }
  }
})
