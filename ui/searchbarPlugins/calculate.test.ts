import assert from 'node:assert/strict'
import { test } from 'node:test'
import { calculate, isCalculation } from './calculate.ts'

const results: [text: string, result: string | undefined][] = [
  ['1+2', '3'],
  ['2*pi', String(2 * Math.PI)],
  ['sqrt(16)', '4'],
  ['2^10 - e*0', '1024'],
  ['0.1+0.2', '0.3'],
  ['9007199254740991 + 0', '9007199254740991'],
  ['1/0', 'Infinity'],
  ['0/0', undefined],
  ['if(1, sqrt, 2)', undefined],
  ['fac(999999999)', 'Infinity'],
]
for (const [text, result] of results) {
  test(`${text} gives ${result ?? 'nothing'}`, () => {
    assert.equal(isCalculation(text), true)
    assert.equal(calculate(text), result)
  })
}

const refused = {
  'too short': '12',
  'a bare number': '123',
  'a bare constant': '(PI)',
  words: 'hello world',
  'an IP address': '192.168.1.1',
  'an unfinished text': '1+2+',
  'an assignment': 'e = 5',
  'a function of its own': 'e(pi) = pi',
  'a member': '[1,2].length',
  'a refused word': '1+Constructor',
  'a long text': `${'1+'.repeat(50)}1`,
  'a text with many ways to cut it': `${'='.repeat(98)}x`,
}
for (const [what, text] of Object.entries(refused)) {
  test(`${what} is no calculation`, { timeout: 1000 }, () => {
    assert.equal(isCalculation(text), false)
  })
}
