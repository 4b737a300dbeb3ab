import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type OtherMessage, toWireMessages } from './wire.ts'

test('only the newest two results and the newest image go out in full', () => {
  const result = (content: string): OtherMessage => ({ role: 'tool', content, toolCallId: content })
  const picture = (data: string): OtherMessage => ({
    role: 'user',
    content: 'Look',
    images: [{ mime: 'image/png', data }],
  })
  const call: OtherMessage = {
    role: 'assistant',
    content: '',
    toolCalls: [{ id: 'a', name: 'click', args: { id: 1 } }],
  }
  const history = [call, result('a'), picture('OLD'), result('b'), picture('NEW'), result('c')]
  assert.deepEqual(toWireMessages('openai', history, 'Rules'), [
    { role: 'system', content: 'Rules' },
    {
      role: 'assistant',
      content: null,
      tool_calls: [{ id: 'a', type: 'function', function: { name: 'click', arguments: '{"id":1}' } }],
    },
    { role: 'tool', tool_call_id: 'a', content: '(older result removed to save space)' },
    { role: 'user', content: 'Look' },
    { role: 'tool', tool_call_id: 'b', content: 'b' },
    {
      role: 'user',
      content: [
        { type: 'text', text: 'Look' },
        { type: 'image_url', image_url: { url: 'data:image/png;base64,NEW' } },
      ],
    },
    { role: 'tool', tool_call_id: 'c', content: 'c' },
  ])
  assert.equal(history[1]?.content, 'a')
})
