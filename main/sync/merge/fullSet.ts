import type { PulledChange, ShadowEntry } from '../records.ts'
import { eachInSlices } from '../slices.ts'
import { isMassDelete } from './localChanges.ts'
import { applyChanges, type Pulled } from './pulled.ts'
import type { Turn } from './turn.ts'

/** The items that the server no longer has, though nothing has changed here since it had them. */
async function missingOnServer(turn: Turn, { settled, onServer, reassert }: Pulled): Promise<string[]> {
  const { adapter, local, shadow, staged } = turn
  const missing: string[] = []
  await eachInSlices([...shadow], ([key, { deleted, seen, hash }]) => {
    if (deleted || !seen || settled.has(key) || onServer.has(key) || reassert.has(key) || staged.has(key))
      return
    if (local.L.has(key) && adapter.hashOf(local.L.get(key)) === hash) missing.push(key)
  })
  return missing
}

/** Forgets what other computers had, where the server no longer knows of it. */
function pruneRemote({ sync, collection, shadow }: Turn, { settled, onServer }: Pulled): void {
  if (collection !== 'tabs' && collection !== 'extensions') return
  const list = collection === 'tabs' ? sync.remote.tabs : sync.remote.extOffers
  for (const key of Object.keys(list)) {
    if (settled.has(key) || onServer.has(key)) continue
    delete list[key]
    shadow.delete(key)
    sync.remoteDirty = true
  }
  sync.tell(collection === 'tabs' ? 'sync:remoteTabsChanged' : 'sync:offersChanged')
}

/**
 * Compares with all that the server has. An item that it lacks was deleted so long ago that the deletion is forgotten, and
 * goes here too. Not after a change of the sync key, which can lose what others sent meanwhile, and not in numbers that
 * rather tell of a broken server: then the server gets the items again, as old as they are. False when the next run has
 * to compare anew.
 */
export async function takeFullSet(turn: Turn, pulled: Pulled, isKeyChange: boolean): Promise<boolean> {
  const { collection, local, shadow } = turn
  const missing = await missingOnServer(turn, pulled)
  pruneRemote(turn, pulled)
  const isTooMuch = !isKeyChange && isMassDelete(missing.length, local.L.size)
  if (isKeyChange || isTooMuch) {
    for (const key of missing) pulled.reassert.add(key)
    return !isTooMuch
  }
  // This computer's tabs and bot setup are not deleted here, whatever the server says: they are sent again.
  if (collection === 'tabs' || collection === 'pagebot') {
    for (const key of missing) shadow.delete(key)
    return true
  }

  const changes = new Map<string, PulledChange>()
  const previous = new Map<string, ShadowEntry | undefined>()
  for (const key of missing) {
    const entry = shadow.get(key)!
    changes.set(key, { k: key, deleted: true, m: entry.m, local: local.L.get(key) })
    previous.set(key, entry)
  }
  const { written } = await applyChanges(turn, changes, previous)
  for (const key of written.keys()) {
    shadow.delete(key)
    pulled.settled.add(key)
  }
  return true
}
