import { withoutFragment } from '../../ext/addresses.ts'
import { addressFor } from '../../ext/history/steps.ts'
import type { NavigationHistory } from '../../messages/tabs/pages.ts'
import { withNext } from '../../platform/pages/history.ts'
import { type Memory, withoutTexts } from '../../platform/pages/memory.ts'

const MAX_KEPT = 300
/** Some take megabytes. */
const MAX_MEMORIES = 10
/** Who has closed a tab by mistake wants it back at once. Later, the page may have something newer. */
const MISTAKE_TIME = 60_000

interface KeptHistory {
  history: NavigationHistory
  /** No visit in it is later. */
  keptAt: number
  /** What was written in its page. */
  memory?: Memory | undefined
}

/** By the tab's id, the one kept longest first. */
const kept = new Map<string, KeptHistory>()

const documentAddress = (url: string) => withoutFragment(addressFor(url))

/** What Back and Forward lead to in a tab that has no page now: it sleeps, can be reopened, or is a new copy. */
export const keptHistories = {
  keep(tabId: string, history: NavigationHistory | undefined, memory?: Memory): void {
    kept.delete(tabId)
    if (!history || history.entries.length === 0) return
    kept.set(tabId, { history, keptAt: Date.now(), memory })
    for (const each of [...kept.values()].slice(0, -MAX_MEMORIES)) each.memory = undefined
    if (kept.size > MAX_KEPT) kept.delete(kept.keys().next().value!)
  },

  get: (tabId: string): NavigationHistory | undefined => kept.get(tabId)?.history,

  memoryOf(tabId: string): Memory | undefined {
    const { keptAt = 0, memory } = kept.get(tabId) ?? {}
    return Date.now() - keptAt < MISTAKE_TIME ? memory : memory && withoutTexts(memory)
  },

  /** For a page that begins at this address. The tab may have been on its way there: it goes on from where it was. */
  leadingTo(tabId: string, url: string): NavigationHistory | undefined {
    const before = keptHistories.get(tabId)
    if (!before) return undefined
    const isThere = before.entries[before.activeIndex]?.url === url
    const history = isThere ? before : withNext(before, url)
    return history.entries.length > 1 || keptHistories.memoryOf(tabId) ? history : undefined
  },

  keepOnly(tabIds: readonly string[]): void {
    const known = new Set(tabIds)
    for (const tabId of kept.keys()) if (!known.has(tabId)) kept.delete(tabId)
  },

  /** Those that can tell of a visit since a time, to any page or to this one. */
  forget(since: number, url?: string): void {
    const tellsOf = ({ history, keptAt }: KeptHistory) =>
      keptAt >= since &&
      (url === undefined ||
        history.entries.some(entry => documentAddress(entry.url) === documentAddress(url)))
    for (const [tabId, each] of kept) if (tellsOf(each)) kept.delete(tabId)
  },
}
