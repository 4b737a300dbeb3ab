import type { TabsSnapshot } from '../../../messages/sync.ts'
import type { PhoneLink } from '../../bridge/phone/link.ts'
import { RULES } from '../collections/index.ts'
import { SOFT_ITEM_BYTES } from '../collections/pagebot.ts'
import { normTabs } from '../collections/tabs.ts'
import type { Adapter, ApplyResult, TabsRecord } from '../records.ts'
import { defaultDeviceName } from '../status.ts'
import { plaintextBytes } from '../values.ts'
import { answerOf } from './waiting.ts'

export interface OpenTabs {
  /** Asks the window that was used last. Fails when there is none. */
  ask(): Promise<TabsSnapshot>
  phoneLink(): PhoneLink | null
}

const LIMIT = 30_000

/** The last tabs stay behind when all are too much for one item. */
function cutToFit(deviceId: string, { tasks, ...record }: TabsRecord): TabsRecord {
  const kept = tasks.map(({ name, tabs }) => ({ name, tabs: [...tabs] }))
  while (
    kept.length > 0 &&
    plaintextBytes(deviceId, { ...record, tasks: kept }, record.updated) > SOFT_ITEM_BYTES
  ) {
    const { tabs } = kept.at(-1)!
    tabs.pop()
    if (tabs.length === 0) kept.pop()
  }
  return { ...record, tasks: kept }
}

/** Sends what is open here. What is open elsewhere is only shown. */
export function createTabsAdapter({ ask, phoneLink }: OpenTabs): Adapter {
  return {
    ...RULES.tabs,
    async snapshot({ sync, signal }) {
      const { deviceId } = sync.state
      if (!deviceId) return undefined
      const { tasks } = await answerOf(ask(), signal, LIMIT, 'the browser window did not answer')
      const deviceName = sync.state.deviceName ?? (await defaultDeviceName(sync))
      const record = normTabs({ deviceName, updated: sync.clock.now(), tasks, claudeCode: phoneLink() })
      if (!record) throw new Error('bad tabs snapshot')
      return { L: new Map([[deviceId, cutToFit(deviceId, record)]]) }
    },
    async apply(changes, { sync }) {
      const { tabs } = sync.remote
      const written: ApplyResult['written'] = new Map()
      const others = changes.filter(({ k }) => k !== sync.state.deviceId)
      for (const { k, deleted } of changes) written.set(k, { seen: !deleted && k === sync.state.deviceId })
      for (const { k, v, deleted, m } of others) {
        if (deleted) delete tabs[k]
        else tabs[k] = { m, value: v as TabsRecord }
      }
      if (others.length > 0) {
        sync.remoteDirty = true
        sync.tell('sync:remoteTabsChanged')
      }
      return { written }
    },
  }
}
