import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { NativeWindow } from '../windows/nativeWindow.ts'
import type { PageContext } from './context.ts'
import { PageLoads } from './loads.ts'
import type { PageView } from './pageView.ts'
import { Residence, type Resident } from './residence.ts'
import type { RunningPage } from './runningPage.ts'

/** A page whose history is being put back, and whose last address is on its way then. */
function reopened() {
  const entries = ['one', 'two', 'three'].map(name => ({ url: `http://a.test/${name}`, title: '' }))
  const known = entries.map(({ url }, id) => ({ id, url, title: '', userTypedURL: url }))
  const went: unknown[] = []
  const asked: string[] = []
  const session = {
    isOpen: true,
    on(event: string, listener: () => void) {
      if (event === 'Page.loadEventFired') setImmediate(listener)
      return () => {}
    },
    next: async () => {},
    async send(method: string, { entryId, url = '' }: { entryId?: number; url?: string } = {}) {
      if (method === 'Page.navigateToHistoryEntry') went.push(entryId)
      const errorText = url.startsWith('mailto:') ? 'net::ERR_ABORTED' : undefined
      return { currentIndex: 2, entries: known, errorText }
    },
  }
  const passedEntries = { look() {}, has: () => false, onUserGoes() {} }
  const running = {
    guest: { session, passedEntries, detour: { set() {} }, allow() {} },
    navigation: { nextAddress: 'http://a.test/', awaitsDocument: true, tellAtOnce() {} },
    departure: { isAllowed: async () => true },
  } as unknown as RunningPage
  const context = {
    originalOf() {},
    questions: { ask: (...[, , , url]: string[]) => asked.push(url!) },
  } as unknown as PageContext
  const residence = new Residence(context, {} as Resident, {} as NativeWindow)
  residence.running = running
  residence.restore({ activeIndex: 2, entries })
  const page = { url: 'http://a.test/two', on() {}, async whenReady() {} } as unknown as PageView
  return { loads: new PageLoads(context, page, residence, false), went, asked }
}

test('who goes back twice while a history is put back comes two entries further', async () => {
  const { loads, went } = reopened()
  await Promise.all([loads.goToOffset(-1), loads.goToOffset(-1)])
  assert.deepEqual(went, [1, 0])
})

test('an address for another program is no next page of a history that is put back', async () => {
  const { loads, asked } = reopened()
  await loads.load('mailto:ada@a.test')
  assert.deepEqual(asked, ['mailto:ada@a.test'])
})
