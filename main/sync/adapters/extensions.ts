import type { ExtensionSummary } from '../../../messages/extensions.ts'
import { RULES } from '../collections/index.ts'
import { normExtension } from '../collections/profile.ts'
import type { SyncContext } from '../context.ts'
import type { Adapter, ApplyResult } from '../records.ts'

export interface ExtensionStore {
  list(): Promise<Pick<ExtensionSummary, 'id' | 'name' | 'source'>[]>
  /** Names the list: one that was lost begins again under another name. */
  listId(): string
}

function offersChanged(sync: SyncContext): void {
  sync.remoteDirty = true
  sync.tell('sync:offersChanged')
}

/** Only tells of extensions. Whether one is installed or removed here is the user's choice. */
export function createExtensionsAdapter({ list, listId }: ExtensionStore): Adapter {
  const fromStore = async () =>
    (await list()).filter(({ id, source }) => source === 'webstore' && RULES.extensions.validKey(id))

  return {
    ...RULES.extensions,
    async snapshot({ sync }) {
      const store = [{ id: listId(), changes: 0 }]
      const entries = (await fromStore()).map(({ id, name }) => [id, normExtension({ name })] as const)
      const { extOffers } = sync.remote
      // Whoever removes it again has no use for the old offer.
      const taken = entries.filter(([id]) => id in extOffers)
      for (const [id] of taken) delete extOffers[id]
      if (taken.length > 0) offersChanged(sync)
      return { L: new Map(entries), store }
    },
    async apply(changes, { sync }) {
      const { extOffers } = sync.remote
      const installed = new Set((await fromStore()).map(({ id }) => id))
      const written: ApplyResult['written'] = new Map()
      for (const { k: id, v, deleted, m } of changes) {
        if (!deleted && !installed.has(id)) extOffers[id] = { m, name: (v as { name: string }).name }
        else delete extOffers[id]
        written.set(id, { seen: !deleted && installed.has(id) })
      }
      if (changes.length > 0) offersChanged(sync)
      return { written }
    },
  }
}
