import assert from 'node:assert/strict'
import { test } from 'node:test'
import { setImmediate as turn } from 'node:timers/promises'
import { Session } from '../protocol/session.ts'
import { fromTop } from './fromTop.ts'
import type { LivePage } from './livePage.ts'

test('a page that crashes while its picture waits for a load does not stop the program', async () => {
  let calls = 0
  const session = new Session({ nextCall: () => ++calls, write() {} })
  const evaluate = () => session.send('Runtime.evaluate', { expression: '' })
  const live = { guest: { session }, frames: { main: {}, evaluate } } as unknown as LivePage
  const picture = fromTop(live, 1000, async () => 'taken')
  session.emit('Network.requestWillBeSent', { requestId: '1' })
  session.emit('Inspector.targetCrashed', {})
  const crashed = performance.now()
  await turn()
  assert.ok(performance.now() - crashed < 1000)
  session.emit('Network.loadingFinished', { requestId: '1' })
  assert.equal(await picture, 'taken')
})
