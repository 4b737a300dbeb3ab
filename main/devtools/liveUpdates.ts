import type { NetworkEntry } from '../../messages/devtools.ts'
import type { NativeWindow } from '../../platform/windows/nativeWindow.ts'
import { windows } from '../windows/windows.ts'

const FLUSH_AFTER = 250

interface Batch {
  reset: boolean
  docId: number
  /** The entries themselves, so that each leaves once and as it is by then. */
  entries: Set<NetworkEntry>
}

const subscribers = new WeakMap<NativeWindow, string | null>()
const pending = new Map<string, Batch>()

const watchersOf = (tabId: string) => windows.getAll().filter(window => subscribers.get(window) === tabId)

function flush(): void {
  for (const [tabId, { reset, docId, entries }] of pending) {
    for (const window of watchersOf(tabId))
      window.send('devtools:network-update', { tabId, reset, docId, entries: [...entries] })
  }
  pending.clear()
}

export function subscribe(window: NativeWindow, tabId: string | null): void {
  subscribers.set(window, tabId)
}

/** Queues a change for the windows that watch the tab, if any does. */
export function touch(tabId: string, docId: number, change?: NetworkEntry | 'reset'): void {
  if (watchersOf(tabId).length === 0) return
  if (pending.size === 0) setTimeout(flush, FLUSH_AFTER)
  const kept = change === 'reset' ? undefined : pending.get(tabId)
  const batch = kept ?? { reset: change === 'reset', docId, entries: new Set() }
  batch.docId = docId
  if (typeof change === 'object') batch.entries.add(change)
  pending.set(tabId, batch)
}
