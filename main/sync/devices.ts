import { cleanText } from '../../ext/cleanText.ts'
import type { Outcome } from '../../messages/define.ts'
import type { SyncDevice } from '../../messages/sync.ts'
import { swallow } from '../../platform/debug.ts'
import { type AccountResult, localSignOutCleanup, refusal } from './account.ts'
import type { SyncContext } from './context.ts'
import { pushOwnTabsTombstone } from './otherDevices.ts'
import { answerFailure } from './phase.ts'

/** The ways in which a computer leaves an account. */

const SIGN_OUT_TIMEOUT = 5000
const NOT_SIGNED_IN = { ok: false, error: 'Sign in first.' } as const
const OK = { ok: true } as const

/** Always ends signed out here, whether or not the server answers. */
export async function signOut(sync: SyncContext): Promise<AccountResult> {
  const { client, secret, runtime } = sync
  if (secret.token) {
    client.timeoutMs = SIGN_OUT_TIMEOUT
    const isUnreachable = runtime.failed && runtime.lastErrorStatus === null
    if (!isUnreachable) await pushOwnTabsTombstone(sync).catch(swallow)
    await client.logout().catch(swallow)
  }
  await localSignOutCleanup(sync)
  return OK
}

/** `confirm` is the account's address as the user typed it. */
export async function deleteServerData(
  sync: SyncContext,
  { confirm }: { confirm: string },
): Promise<AccountResult> {
  const { secret, state, client } = sync
  if (!secret.token || !state.email) return NOT_SIGNED_IN
  const typed = typeof confirm === 'string' ? confirm.trim().toLowerCase() : ''
  if (typed !== state.email) return refusal('Type your sync email address to confirm.')
  try {
    await client.deleteAccount()
  } catch (error) {
    return answerFailure(sync, error)
  }
  await localSignOutCleanup(sync)
  return OK
}

const listed = (device: SyncDevice): SyncDevice => ({ ...device, name: cleanText(device.name, 100) })

export async function listDevices(sync: SyncContext): Promise<Outcome<{ devices: SyncDevice[] }>> {
  const { token } = sync.client
  if (!token) return NOT_SIGNED_IN
  const [result] = await Promise.allSettled([sync.client.devices()])
  // It has not waited for its turn: the answer may be about a sign-in that has ended meanwhile.
  if (sync.client.token !== token) return listDevices(sync)
  if (result.status === 'fulfilled') return { ok: true, devices: result.value.map(listed) }
  const answer = await answerFailure(sync, result.reason)
  sync.emitStatus()
  return answer
}

export async function revokeDevice(sync: SyncContext, { id }: { id: number }): Promise<AccountResult> {
  const unknown = refusal('Unknown device.')
  if (!Number.isSafeInteger(id) || id <= 0) return unknown
  const { client, secret } = sync
  if (!secret.token) return NOT_SIGNED_IN
  let isCurrent = false
  try {
    const device = (await client.devices()).find(each => each.id === id)
    if (!device) return unknown
    isCurrent = device.current
    if (isCurrent) await pushOwnTabsTombstone(sync).catch(swallow)
    await client.revokeDevice(id)
  } catch (error) {
    return answerFailure(sync, error)
  }
  if (isCurrent) await localSignOutCleanup(sync)
  return OK
}
