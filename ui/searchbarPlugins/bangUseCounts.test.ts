import assert from 'node:assert/strict'
import { test } from 'node:test'
import { addUse, rankByUse } from './bangUseCounts.ts'

test('the counts stay low, and what is hardly used any more is forgotten', () => {
  assert.deepEqual(addUse({}, '!a'), { '!a': 1 })
  assert.deepEqual(addUse({ '!a': 100, '!b': 2, '!c': 1, '!d': 50 }, '!a'), { '!a': 80, '!d': 40 })
})

test('a used command of the browser stands above the popular ones, an unused one between them and the rest', () => {
  const commands = [
    { phrase: '!popular', score: 100 },
    { phrase: '!rare', score: 10 },
    { phrase: '!unused' },
    { phrase: '!used' },
  ]
  const order = (counts: Record<string, number>) => rankByUse(commands, counts).map(({ phrase }) => phrase)
  assert.deepEqual(order({ '!used': 1 }), ['!used', '!popular', '!unused', '!rare'])
  assert.deepEqual(order({ '!rare': 20 }), ['!rare', '!popular', '!unused', '!used'])
  const own = commands.slice(2)
  assert.deepEqual(rankByUse(own, { '!used': 9 }), own)
})
