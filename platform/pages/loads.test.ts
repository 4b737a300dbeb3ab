import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { NativeWindow } from '../windows/nativeWindow.ts'
import type { PageContext } from './context.ts'
import { PageLoads } from './loads.ts'
import type { PageView } from './pageView.ts'
import { Residence, type Resident } from './residence.ts'
import type { RunningPage } from './runningPage.ts'

test('who goes back twice while a history is put back comes two entries further', async () => {
  const entries = ['one', 'two', 'three'].map(name => ({ url: `http://a.test/${name}`, title: '' }))
  const known = entries.map(({ url }, id) => ({ id, url, title: '', userTypedURL: url }))
  const went: unknown[] = []
  const session = {
    isOpen: true,
    on: () => () => {},
    next: async () => {},
    async send(method: string, { entryId }: { entryId?: number } = {}) {
      if (method === 'Page.navigateToHistoryEntry') went.push(entryId)
      return { currentIndex: 2, entries: known }
    },
  }
  const passedEntries = { look() {}, has: () => false, onUserGoes() {} }
  const running = {
    guest: { session, passedEntries, detour: { set() {} } },
    navigation: { nextAddress: 'http://a.test/', tellAtOnce() {} },
  } as unknown as RunningPage
  const context = { internalPages: { allow() {} } } as unknown as PageContext
  const residence = new Residence(context, {} as Resident, {} as NativeWindow)
  residence.running = running
  residence.restore({ activeIndex: 2, entries })
  const loads = new PageLoads(context, { on() {} } as unknown as PageView, residence, false)
  await Promise.all([loads.goToOffset(-1), loads.goToOffset(-1)])
  assert.deepEqual(went, [1, 0])
})
