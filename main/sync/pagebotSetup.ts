import type { PagebotSummary } from '../../messages/sync.ts'
import { summarise } from './collections/pagebot.ts'
import type { SyncContext } from './context.ts'
import { errorText } from './errorText.ts'
import { timeAfter } from './records.ts'
import { loadShadow } from './state.ts'

/** What the user decides on a bot setup from another computer, and is shown of it before. */

const OK = { ok: true } as const
const refuse = (error: string) => ({ ok: false, error }) as const

export const pagebotSummary = async ({ profile }: SyncContext, setup: unknown): Promise<PagebotSummary> =>
  summarise(setup, await profile.localBot())

/** `m` is the time of the setup that the user was shown. */
export async function resolvePagebot(
  sync: SyncContext,
  { action, m }: { action: 'applied' | 'dismissed'; m: number },
): Promise<{ ok: true } | { ok: false; error: string }> {
  const { remote, client, clock, files } = sync
  const pending = remote.pagebotPending
  // A run was faster than the panel, and has sent what the user has just taken over.
  if (!pending && action === 'applied' && sync.pagebotClearedByPush?.m === m) {
    sync.pagebotClearedByPush = null
    return OK
  }
  if (!pending || pending.m !== m) return refuse('A newer setup arrived. Review it again.')
  if (action !== 'applied' && action !== 'dismissed') return refuse('Unknown action.')

  const adapter = sync.adapters.pagebot
  const run = { sync, signal: new AbortController().signal }
  const local = (await adapter.snapshot(run))?.L.get('setup')
  const shadow = await loadShadow(sync, 'pagebot')
  const agree = (time: number, value: unknown) =>
    shadow.items.set('setup', {
      m: time,
      hash: adapter.hashOf(value),
      deleted: false,
      seen: true,
      extra: 0,
    })

  if (action === 'applied') {
    // The bot does not store a setup exactly as it came: what it has now is what was agreed on.
    agree(pending.m, local ?? pending.value)
  } else if (local !== undefined && !client.isLocked) {
    const modified = Math.max(clock.now(), timeAfter(pending.m))
    try {
      await client.push('pagebot', [{ key: 'setup', value: local, modified }])
    } catch (error) {
      return refuse(errorText(error))
    }
    agree(modified, local)
  } else {
    const entry = shadow.items.get('setup')
    if (entry) shadow.items.set('setup', { ...entry, m: Math.max(entry.m, pending.m) })
  }
  await files.saveShadow('pagebot', shadow)
  remote.pagebotPending = null
  await files.saveRemote(remote)
  if (action === 'applied') void sync.requestRun()
  return OK
}
