import assert from 'node:assert/strict'
import { test } from 'node:test'
import { Session } from './session.ts'

test('calls that come before the engine wait for it in their order, and fail when there never is one', async () => {
  const session = new Session()
  const calls = Promise.all([session.send('Page.enable'), session.send('Runtime.enable')])
  const written: string[] = []
  let lastCall = 0
  session.open({
    nextCall: () => ++lastCall,
    write(message) {
      const { id, method } = message as { id: number; method: string }
      written.push(method)
      session.settle(id, method)
    },
  })
  assert.deepEqual(await calls, ['Page.enable', 'Runtime.enable'])
  assert.deepEqual(written, ['Page.enable', 'Runtime.enable'])

  const unheard = new Session()
  const call = unheard.send('Page.enable')
  unheard.end('the engine has ended')
  await assert.rejects(call, /the engine has ended/)
})
