import assert from 'node:assert/strict'
import { test } from 'node:test'
import { Session } from '../protocol/session.ts'
import type { Guest } from './guest.ts'
import { restoreHistory } from './restoreHistory.ts'

test('the active entry of a history loads only after the engine has told of the end of what stands in for the others', async () => {
  const session = new Session()
  const asked: string[] = []
  let lastCall = 0
  session.open({
    nextCall: () => ++lastCall,
    write(message) {
      const { id, method, params } = message as { id: number; method: string; params?: { url?: string } }
      asked.push(params?.url ?? method)
      session.settle(id, {})
    },
  })
  const entries = ['one', 'two'].map(name => ({ url: `http://a.test/${name}`, title: name }))
  const guest = { session, allow() {} } as unknown as Guest
  const frame = { frameId: 'top' }
  let isRestored = false
  const restored = restoreHistory(guest, { activeIndex: 1, entries }, undefined, () => {
    isRestored = true
  })
  await new Promise(setImmediate)
  // That of the empty page before it.
  session.emit('Page.frameStoppedLoading', frame)
  session.emit('Page.loadEventFired', {})
  await new Promise(setImmediate)
  assert.deepEqual([isRestored, asked.at(-1)], [false, 'http://a.test/one'])
  session.emit('Page.frameStoppedLoading', frame)
  await restored
  assert.deepEqual([isRestored, asked.at(-1)], [true, 'http://a.test/two'])
})
