import { withoutFragment } from '../../ext/addresses.ts'
import { isRecord } from '../../messages/define.ts'
import type { PageMemory } from '../../platform/inPage/wire.ts'
import { openStore } from '../util/store.ts'

type Texts = Record<string, PageMemory>

const isMemory = (value: unknown): boolean =>
  isRecord(value) && typeof value.url === 'string' && isRecord(value.place) && Array.isArray(value.written)

/** What was written in the pages of the last run, by tab, until each of them loads. */
export function openLastTexts(file: string) {
  const store = openStore<Texts>({
    file,
    mode: 0o600,
    read: stored =>
      isRecord(stored) && Object.values(stored).every(isMemory) ? (stored as Texts) : undefined,
    empty: () => ({}),
  })
  const texts = new Map(Object.entries(store.value))

  function keep(next: Texts): void {
    if (Object.keys({ ...store.value, ...next }).length === 0) return
    store.value = next
    store.save()
  }
  // After a kill, what has been sent meanwhile must not come back.
  keep({})

  return {
    /** For the next run. */
    keep,

    get: (tabId: string): PageMemory | undefined => texts.get(tabId),

    take(tabId: string): PageMemory | undefined {
      const text = texts.get(tabId)
      texts.delete(tabId)
      return text
    },

    /** All of them, or those of one page. */
    forget(url?: string): void {
      for (const [tabId, text] of texts)
        if (url === undefined || text.url === withoutFragment(url)) texts.delete(tabId)
    },
  }
}
