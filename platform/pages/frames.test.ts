import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Engine } from '../engine/engine.ts'
import { BINDING } from '../inPage/wire.ts'
import type { InternalPages } from '../internalPages.ts'
import { Session } from '../protocol/session.ts'
import { Frames } from './frames.ts'

test('a document that speaks before its script world is known is heard, in order', async t => {
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const session = new Session()
  const internalPages = { committed() {} } as unknown as InternalPages
  const frames = new Frames({} as Engine, 'top', internalPages, () => '')
  const titles: unknown[] = []
  frames.on('message', message => message.type === 'title' && titles.push(message.title))
  const calls: { id: number; method: string }[] = []
  session.open({ nextCall: () => calls.length + 1, write: call => calls.push(call as (typeof calls)[0]) })
  frames.watch(session)

  const say = (title: string, executionContextId: number) =>
    session.emit('Runtime.bindingCalled', {
      name: BINDING,
      executionContextId,
      payload: JSON.stringify({ type: 'title', title }),
    })
  const frame = { id: 'top', url: 'http://a.test/', securityOrigin: 'http://a.test', mimeType: 'text/html' }
  session.emit('Page.frameNavigated', { frame })
  say('first', 7)
  say('of a world that is not ours', 3)
  const worldCall = calls.findLast(({ method }) => method === 'Page.createIsolatedWorld')
  session.settle(worldCall?.id ?? 0, { executionContextId: 7 })
  await new Promise(setImmediate)
  say('second', 7)
  assert.deepEqual(titles, ['first', 'second'])
})
