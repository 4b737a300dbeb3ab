import assert from 'node:assert/strict'
import { test } from 'node:test'
import { textToolCall, trailingToolCall } from './textCalls.ts'

const CLICK = { name: 'click', args: { id: 1 } }

test('a call is understood in the forms in which small models write one', () => {
  const cases: [string, object | undefined][] = [
    ['```JSON\n{"name":"click","parameters":{"id":1}}\n```', CLICK],
    ['[{"function":{"name":"click","arguments":"{\\"id\\":1}"}}]', CLICK],
    ['{""tool"":""click"",""input"":{""id"":1}}', CLICK],
    ['{"name":"click","arguments":"broken"}', { name: 'click', args: {} }],
    ['{"name":"Ann"}', undefined],
    ['Try {"name":"click"}', undefined],
  ]
  for (const [text, call] of cases) assert.deepEqual(textToolCall(text, ['click']), call, text)
})

test('after a sentence only a call at the very end counts', () => {
  const call = '{"name": "click", "arguments": {"id": 1}}'
  assert.deepEqual(trailingToolCall(`I click {it}.\n\`\`\`\n${call}\n\`\`\`\n`, ['click']), CLICK)
  assert.equal(trailingToolCall(`The page says ${call} somewhere.`, ['click']), undefined)
})
