import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { NativeWindow } from '../windows/nativeWindow.ts'
import type { PageContext } from './context.ts'
import { Residence, type Resident } from './residence.ts'

test('whoever waits for a page waits on for the one that overtakes it, for its whole time', async t => {
  t.mock.timers.enable({ apis: ['setInterval'] })
  const residence = new Residence({} as PageContext, {} as Resident, {} as NativeWindow)
  const history = { activeIndex: 0, entries: [{ url: 'http://a.test/', title: '' }] }
  const expectAnother = () => {
    residence.expect(history)
    const arrival = residence.whenArrived().then(() => 'arrived')
    return () => Promise.race([arrival, new Promise(resolve => setImmediate(resolve, 'waits'))])
  }
  const first = expectAnother()
  t.mock.timers.tick(6000)
  const second = expectAnother()
  t.mock.timers.tick(6000)
  assert.deepEqual([await first(), await second()], ['waits', 'waits'])
  t.mock.timers.tick(6000)
  assert.deepEqual([await first(), await second()], ['arrived', 'arrived'])
})
