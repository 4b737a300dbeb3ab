import { cleanText } from '../../ext/cleanText.ts'
import type { RemoteTabs } from '../../messages/sync.ts'
import { RULES } from './collections/index.ts'
import type { SyncContext } from './context.ts'
import { DAY, timeAfter } from './records.ts'
import { loadShadow } from './state.ts'

const TABS_MAX_AGE = 30 * DAY

/** The open tabs of the account's other computers, the latest first. How the phone reaches one of them stays here. */
export function remoteTabDevices({ remote, state, clock }: SyncContext): RemoteTabs[] {
  const oldest = clock.now() - TABS_MAX_AGE
  return Object.entries(remote.tabs)
    .filter(([deviceId, entry]) => deviceId !== state.deviceId && entry?.value)
    .map(([deviceId, { m, value }]) => ({
      deviceId,
      deviceName: value.deviceName,
      updated: value.updated || m,
      tasks: value.tasks,
    }))
    .filter(({ updated }) => updated >= oldest)
    .sort((a, b) => b.updated - a.updated)
}

/** Before a sign-out: the other computers no longer list the tabs of this one. */
export async function pushOwnTabsTombstone(sync: SyncContext): Promise<void> {
  const { state, client, clock } = sync
  if (!state.deviceId || client.isLocked) return
  const entry = (await loadShadow(sync, 'tabs')).items.get(state.deviceId)
  if (!entry || entry.deleted) return
  const modified = Math.max(clock.now(), timeAfter(entry.m))
  await client.push('tabs', [{ key: state.deviceId, deleted: true, modified }])
}

/** Store extensions that another computer has and this one lacks. */
export function offers({ remote, state, installedCache }: SyncContext): { id: string; name: string }[] {
  return Object.entries(remote.extOffers)
    .filter(
      ([id]) =>
        RULES.extensions.validKey(id) && !installedCache.has(id) && !state.dismissedOffers.includes(id),
    )
    .map(([id, entry]) => ({ id, name: cleanText(entry?.name, 100) || id }))
}
