import { createSyncEngine, type EngineOptions, type SyncEngine } from '../../main/sync/engine.ts'
import type { Adapter } from '../../main/sync/records.ts'
import { hashValue } from '../../main/sync/values.ts'
import { COLLECTIONS, type Collection } from '../../messages/sync.ts'
import type { SimulatedClock } from './simulatedClock.ts'
import type { SyncServer } from './syncServer.ts'

/** A collection that lives in a map. */
export function mapAdapter(items: Map<string, unknown>): Adapter {
  return {
    validKey: () => true,
    norm: value => value,
    hashOf: hashValue,
    dropSilently: () => false,
    snapshot: async () => ({ L: new Map(items) }),
    async apply(changes) {
      for (const { k, v, deleted } of changes) {
        if (deleted) items.delete(k)
        else items.set(k, v)
      }
      return { written: new Map(changes.map(({ k, deleted }) => [k, { seen: !deleted }])) }
    },
  }
}

const unused: Adapter = { ...mapAdapter(new Map()), snapshot: async () => undefined }

interface TestEngine {
  folder: string
  clock: SimulatedClock
  server: SyncServer
  /** All others sit every run out. */
  adapters?: Partial<Record<Collection, Adapter>>
}

/** An engine without a browser around it. */
export const openTestEngine = (
  { folder, clock, server, adapters }: TestEngine,
  options: Partial<EngineOptions> = {},
): SyncEngine =>
  createSyncEngine({
    folder,
    clock,
    fetch: server.fetch,
    secrets: { encrypt: async text => btoa(text), decrypt: async text => atob(text) },
    defaultServerUrl: 'https://sync.example',
    profile: {
      isGuest: false,
      isMain: true,
      name: async () => null,
      isPagebotAvailable: () => false,
      localBot: () => Promise.reject(new Error('No bot')),
      installedStoreIds: async () => new Set<string>(),
    },
    adapters: {
      ...(Object.fromEntries(COLLECTIONS.map(name => [name, unused])) as Record<Collection, Adapter>),
      ...adapters,
    },
    tell() {},
    openSignOnWindow() {
      throw new Error('Nobody signs in there.')
    },
    ...options,
  })
