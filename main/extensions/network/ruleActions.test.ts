import assert from 'node:assert/strict'
import { test } from 'node:test'
import { changeHeaders, redirectOf } from './ruleActions.ts'

test('where a rule redirects to', () => {
  const queryTransform = {
    removeParams: ['utm'],
    addOrReplaceParams: [
      { key: 'n', value: '1' },
      { key: 'z', value: '', replaceOnly: true },
    ],
  }
  const cases: [redirect: object, target: string][] = [
    [{ transform: { queryTransform } }, 'http://a.com/p?q=a%20b&n=1'],
    [{ transform: { scheme: 'https', host: 'b.com', query: '' } }, 'https://b.com/p'],
    [{ regexSubstitution: 'http://\\1.org' }, 'http://a.org/p?utm=x&q=a%20b'],
  ]
  for (const [redirect, target] of cases) {
    const rule = {
      action: { type: 'redirect', redirect },
      condition: { regexFilter: '^http://(\\w+)\\.com' },
    }
    assert.equal(redirectOf(rule, 'http://a.com/p?utm=x&q=a%20b', ''), target)
  }
})

test('a header that a higher rule has set or removed is not changed by a lower one', () => {
  const changes = [
    ['gone', 'remove'],
    ['gone', 'set', 'back'],
    ['Set', 'set', 'high'],
    ['set', 'set', 'low'],
    ['set', 'append', 'more'],
  ].map(([header, operation, value]) => ({ header, operation, value }))
  assert.deepEqual(changeHeaders([{ name: 'Gone', value: '1' }], changes, true), [
    { name: 'set', value: 'high, more' },
  ])
})
