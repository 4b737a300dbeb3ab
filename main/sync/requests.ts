import type { AnswerOf, DataOf } from '../../messages/define.ts'
import { isRecord } from '../../messages/define.ts'
import { COLLECTIONS, type SyncAnswer, type syncMessages } from '../../messages/sync.ts'
import { type AccountResult, confirmAccount, loadSignIn, refusal } from './account.ts'
import { RULES } from './collections/index.ts'
import { normPagebot } from './collections/pagebot.ts'
import type { SyncContext } from './context.ts'
import { deleteServerData, listDevices, revokeDevice, signOut } from './devices.ts'
import { offers, remoteTabDevices } from './otherDevices.ts'
import { pagebotSummary, resolvePagebot } from './pagebotSetup.ts'
import { changePassphrase, setupPassphrase, unlock } from './passphrase.ts'
import { makeClient, pagebotAllowed, phase } from './phase.ts'
import { checkServerUrl } from './serverUrl.ts'
import { signIn, signInBrimvale } from './signIn.ts'
import type { SignOn, SignOnRequest } from './signOnWindow.ts'
import { saveState } from './state.ts'

export type OpenSignOnWindow = (request: SignOnRequest) => SignOn

type Messages = typeof syncMessages
/** What a window asks of sync, other than how it is. */
export type SyncRequest = Exclude<
  { [Name in keyof Messages]: AnswerOf<Messages[Name]> extends void ? never : Name }[keyof Messages],
  'sync:getStatus'
>

/** What the engine answers; it adds the status where that belongs. */
type Result<Name extends SyncRequest> =
  AnswerOf<Messages[Name]> extends SyncAnswer ? AccountResult : AnswerOf<Messages[Name]>

export interface Request<Name extends SyncRequest = SyncRequest> {
  answer(sync: SyncContext, data: DataOf<Messages[Name]>): Promise<Result<Name>>
  /** It goes on beside a run. All others wait for their turn. */
  isDirect?: boolean
  /** It ends a run, for which the user should not have to wait. */
  stopsRun?: boolean
  /** The answer goes without the status. */
  isBare?: boolean
}

const OK = { ok: true } as const

async function setTypes(sync: SyncContext, { types }: { types: unknown }): Promise<AccountResult> {
  let isMore = false
  for (const [name, isOn] of Object.entries(isRecord(types) ? types : {})) {
    const collection = COLLECTIONS.find(each => each === name)
    if (!collection || typeof isOn !== 'boolean') continue
    if (collection === 'pagebot' && isOn && !pagebotAllowed(sync)) {
      return refusal('Page Reply Bot setup syncs only in the main profile, where the bot is installed.')
    }
    isMore ||= isOn && !sync.state.types[collection]
    sync.state.types[collection] = isOn
  }
  await saveState(sync)
  if (isMore) void sync.requestRun()
  return OK
}

function waitText(milliseconds: number): string {
  const seconds = Math.max(Math.ceil(milliseconds / 1000), 1)
  const wait = seconds < 90 ? `${seconds} s.` : `${Math.ceil(seconds / 60)} min.`
  return `The sync server asked to wait. Sync will try again in ${wait}`
}

async function syncNow(sync: SyncContext): Promise<AccountResult> {
  const { runtime, clock, state } = sync
  switch (phase(sync)) {
    case 'paused':
      return refusal('Sync is paused. Resume it first.')
    case 'signed-out':
      return refusal('Sign in first.')
    case 'needs-passphrase':
      return refusal('Enter your sync passphrase first.')
    case 'confirm-account':
      return refusal('Confirm which account to sync first.')
    case 'unavailable':
      return refusal('Sync is not available.')
  }
  const wait = (runtime.nextRetryAt ?? 0) - clock.now()
  // To try earlier would only make the server wait longer.
  if (runtime.lastErrorStatus === 429 && wait > 0) return refusal(waitText(wait), 'wait')

  sync.cancelRetry()
  await sync.requestRun()
  switch (phase(sync)) {
    case 'idle':
      return OK
    case 'signed-out':
      return refusal('Your sync sign-in expired or was revoked. Sign in again.')
    case 'needs-passphrase':
      return refusal(
        'The sync passphrase or key was changed on another device. Enter the current passphrase.',
      )
    case 'paused':
      return refusal('Sync is paused.')
    default:
      return refusal(state.lastError ?? 'Sync failed.')
  }
}

async function pause(sync: SyncContext, { paused }: { paused: boolean }): Promise<AccountResult> {
  sync.state.paused = paused === true
  await saveState(sync)
  void sync.requestRun()
  return OK
}

async function setServerUrl(sync: SyncContext, { url }: { url: string }): Promise<AccountResult> {
  if (sync.secret.token) return refusal('Sign out before changing the sync server.')
  const text = typeof url === 'string' ? url.trim() : ''
  const origin = checkServerUrl(text)
  if (text && !origin) {
    return refusal('Use an https:// address with no path (http:// only for 127.0.0.1 or localhost).')
  }
  sync.state.serverUrl = origin === sync.defaultServerUrl ? null : origin
  await saveState(sync)
  // The next start would take it up in any case, and until then the user would think that nothing is synced.
  await loadSignIn(sync)
  makeClient(sync)
  void sync.requestRun()
  return OK
}

async function dismissOffer(sync: SyncContext, { id }: { id: string }) {
  if (typeof id !== 'string' || !RULES.extensions.validKey(id)) {
    return { ok: false as const, error: 'Unknown extension.' }
  }
  sync.state.dismissedOffers = [...new Set([...sync.state.dismissedOffers, id])]
  await saveState(sync)
  sync.tell('sync:offersChanged')
  return OK
}

async function getPagebotPending(sync: SyncContext) {
  const { pagebotPending } = sync.remote
  const setup = pagebotAllowed(sync) ? normPagebot(pagebotPending?.value) : undefined
  if (!pagebotPending || !setup) return { pending: null }
  const { config, kbNotes } = setup
  const summary = await pagebotSummary(sync, setup)
  return { pending: { m: pagebotPending.m, summary, payload: { config, kbNotes } } }
}

export const syncRequests = (
  openSignOnWindow: OpenSignOnWindow,
): { [Name in SyncRequest]: Request<Name> } => ({
  'sync:signIn': { answer: signIn },
  // Its window may be open for minutes: only its last step waits for its turn.
  'sync:signInBrimvale': {
    answer: (sync, data) => signInBrimvale(sync, data, openSignOnWindow),
    isDirect: true,
  },
  'sync:confirmAccount': { answer: confirmAccount },
  'sync:setupPassphrase': { answer: setupPassphrase },
  'sync:unlock': { answer: unlock },
  'sync:changePassphrase': { answer: changePassphrase },
  'sync:signOut': { answer: signOut, stopsRun: true },
  'sync:deleteServerData': { answer: deleteServerData, stopsRun: true },
  'sync:revokeDevice': { answer: revokeDevice, stopsRun: true },
  'sync:resolvePagebot': { answer: resolvePagebot },
  'sync:setServerUrl': { answer: setServerUrl },
  'sync:setTypes': { answer: setTypes, isDirect: true },
  'sync:syncNow': { answer: syncNow, isDirect: true },
  'sync:pause': { answer: pause, isDirect: true },
  'sync:devices': { answer: listDevices, isDirect: true, isBare: true },
  'sync:getRemoteTabs': {
    answer: async sync => ({ devices: remoteTabDevices(sync) }),
    isDirect: true,
    isBare: true,
  },
  'sync:getOffers': {
    async answer(sync) {
      sync.installedCache = await sync.profile.installedStoreIds()
      return { offers: offers(sync) }
    },
    isDirect: true,
    isBare: true,
  },
  'sync:dismissOffer': { answer: dismissOffer, isDirect: true, isBare: true },
  'sync:getPagebotPending': { answer: getPagebotPending, isDirect: true, isBare: true },
})
