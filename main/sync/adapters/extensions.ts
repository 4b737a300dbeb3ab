import type { ExtensionSummary } from '../../../messages/extensions.ts'
import { RULES } from '../collections/index.ts'
import { normExtension } from '../collections/profile.ts'
import type { Adapter, ApplyResult } from '../records.ts'

export interface ExtensionStore {
  list(): Promise<Pick<ExtensionSummary, 'id' | 'name' | 'source'>[]>
  /** Names the list: one that was lost begins again under another name. */
  listId(): string
}

/** Only tells of extensions. Whether one is installed or removed here is the user's choice. */
export function createExtensionsAdapter({ list, listId }: ExtensionStore): Adapter {
  const fromStore = async () =>
    (await list()).filter(({ id, source }) => source === 'webstore' && RULES.extensions.validKey(id))

  return {
    ...RULES.extensions,
    async snapshot() {
      const store = [{ id: listId(), changes: 0 }]
      const entries = (await fromStore()).map(({ id, name }) => [id, normExtension({ name })] as const)
      return { L: new Map(entries), store }
    },
    async apply(changes, { sync }) {
      const { extOffers } = sync.remote
      const installed = new Set((await fromStore()).map(({ id }) => id))
      const written: ApplyResult['written'] = new Map()
      let isChanged = false
      for (const { k: id, v, deleted, m } of changes) {
        const isOffer = !deleted && !installed.has(id)
        isChanged ||= isOffer || id in extOffers
        if (isOffer) extOffers[id] = { m, name: (v as { name: string }).name }
        else delete extOffers[id]
        written.set(id, { seen: !deleted && installed.has(id) })
      }
      if (isChanged) {
        sync.remoteDirty = true
        sync.tell('sync:offersChanged')
      }
      return { written }
    },
  }
}
