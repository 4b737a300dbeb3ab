import assert from 'node:assert/strict'
import { test } from 'node:test'
import { readBangs, readInstantAnswer, readSuggestions } from './searchAnswers.ts'

test('answers of any form are read without a failure, and only what is usable is kept', () => {
  assert.deepEqual(readSuggestions(['text', ['text one', '', 7, 'text two']]), ['text one', 'text two'])
  for (const answer of [null, {}, ['text'], ['text', 'one'], 'text'])
    assert.deepEqual(readSuggestions(answer), [])

  const known = { phrase: '!w', snippet: 'Wikipedia', score: 100, image: 'https://a.example/w.png' }
  assert.deepEqual(readBangs([known, { phrase: 'w' }, null, { phrase: '!x', score: 'much' }]), [
    known,
    { phrase: '!x', snippet: '', score: 0, image: undefined },
  ])

  const currencies = readInstantAnswer({
    Answer: { CHF: 'Swiss Franc', data: { title: 'Switzerland' } },
    RelatedTopics: [
      { Name: 'Others', Topics: [] },
      { Text: 'One', FirstURL: 'https://a.example/One' },
    ],
  })
  assert.deepEqual(currencies.Answer, { CHF: 'Swiss Franc' })
  assert.equal(currencies.answerTitle, 'Switzerland')
  assert.deepEqual(currencies.RelatedTopics, [{ Result: '', Text: 'One', FirstURL: 'https://a.example/One' }])
  assert.throws(() => readInstantAnswer([]))
})
