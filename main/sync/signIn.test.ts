import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { SyncAnswer } from '../../messages/sync.ts'
import '../../test/support/quickScrypt.ts'
import { createSimulatedClock, type SimulatedClock } from '../../test/support/simulatedClock.ts'
import { openTestEngine } from '../../test/support/syncEngine.ts'
import { faults } from '../../test/support/syncFaults.ts'
import { createSyncServer, MAILBOX_PASSWORD, type SyncServer } from '../../test/support/syncServer.ts'
import type { SyncEngine } from './engine.ts'
import type { SignOnRequest, SignOnResult } from './signOnWindow.ts'

const ADA = 'ada@example.com'
const PASSPHRASE = 'correct horse'

let folder: string
let clock: SimulatedClock
let server: SyncServer
let engine: SyncEngine
/** The sign-on pages, as long as one is open. */
let signOn: { request: SignOnRequest; shown: number; end(result: SignOnResult): void } | undefined

const start = (): SyncEngine =>
  openTestEngine(
    { folder, clock, server },
    {
      openSignOnWindow(request) {
        let end = (_: SignOnResult) => {}
        const result = new Promise<SignOnResult>(resolve => {
          end = resolve
        })
        const opened = { request, shown: 0, end }
        signOn = opened
        return { result, show: () => void opened.shown++ }
      },
    },
  )

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'corvella-sign-in-'))
  clock = createSimulatedClock()
  server = createSyncServer(clock)
  engine = start()
  signOn = undefined
})
afterEach(async () => {
  await engine.stop()
  rmSync(folder, { recursive: true })
})

const signIn = (email = ADA) => engine.request('sync:signIn', { email, password: MAILBOX_PASSWORD })
const outcome = ({ status, ...answer }: SyncAnswer) => answer
const phase = async () => (await engine.status()).state
/** As when the token was revoked elsewhere. */
async function expire(): Promise<void> {
  for (const { devices } of server.accounts.values()) devices.clear()
  await engine.request('sync:devices', undefined)
  assert.equal((await engine.status()).reason, 'expired')
}

test('another account gets nothing until the user agrees, and a sign-out gives the earlier one back', async () => {
  await signIn()
  await engine.request('sync:setupPassphrase', { passphrase: PASSPHRASE })
  await engine.request('sync:signOut', undefined)
  const isOther = { ok: true, code: 'other-account', previousEmail: ADA }
  assert.deepEqual(outcome(await signIn('bob@example.com')), isOther)

  // Neither a restart nor a second sign-in is an agreement.
  engine = start()
  assert.equal(await phase(), 'confirm-account')
  await expire()
  assert.deepEqual(outcome(await signIn('bob@example.com')), isOther)
  assert.equal(await phase(), 'confirm-account')

  await engine.request('sync:signOut', undefined)
  assert.equal((await engine.status()).email, ADA)
  assert.deepEqual(outcome(await signIn()), { ok: true })
  assert.equal(await phase(), 'needs-passphrase')

  await engine.request('sync:signOut', undefined)
  await signIn('bob@example.com')
  assert.equal((await engine.request('sync:confirmAccount', { merge: true })).ok, true)
  assert.equal((await engine.status()).passphraseMode, 'create')
})

test('the remembered key spares the passphrase, until the key was changed elsewhere', async () => {
  await signIn()
  await engine.request('sync:setupPassphrase', { passphrase: PASSPHRASE })
  await expire()
  await signIn()
  assert.match(await phase(), /idle|syncing/)

  await expire()
  const account = server.accounts.get(ADA)!
  account.keys = { ...account.keys!, key_gen: 2 }
  await signIn()
  const { state, passphraseMode } = await engine.status()
  assert.deepEqual([state, passphraseMode], ['needs-passphrase', 'unlock'])
})

test('an account that was made anew under the same address starts from nothing, without a question', async () => {
  await signIn()
  await engine.request('sync:setupPassphrase', { passphrase: PASSPHRASE })
  await engine.request('sync:syncNow', undefined)
  server.accounts.clear()
  clock.pass(1000)
  await engine.request('sync:devices', undefined)
  assert.deepEqual(outcome(await signIn()), { ok: true })
  const { passphraseMode, lastSync } = await engine.status()
  assert.deepEqual([passphraseMode, lastSync], ['create', null])
})

const signInBrimvale = () => engine.request('sync:signInBrimvale', {})
const whenOpen = async () => {
  while (!signOn) await nextTurn()
  return signOn
}

test('a sign-on ends with a code that only this computer can use', async () => {
  const answer = signInBrimvale()
  const { request, end } = await whenOpen()
  assert.equal(outcome(await signInBrimvale()).code, 'in-progress')
  assert.equal(signOn!.shown, 1)
  const code = 'c'.repeat(43)
  server.signOn.handoffs.set(code, { email: ADA, deviceName: '', challenge: request.challenge })
  end({ handoff: code })
  assert.deepEqual(outcome(await answer), { ok: true })
  assert.equal((await engine.status()).email, ADA)
})

test('each end of a sign-on has its sentence', async () => {
  for (const [error, code, sentence] of [
    ['closed', 'cancelled', /window was closed before you finished/],
    ['timeout', 'timeout', /took too long/],
    ['domain', 'domain', /cannot use Corvella Sync/],
    ['constructor', 'constructor', /^Sign in with Brimvale failed. Try again.$/],
  ] as const) {
    signOn = undefined
    const answer = signInBrimvale()
    const { end } = await whenOpen()
    end({ error })
    const result = outcome(await answer)
    assert.equal(result.code, code)
    assert.match(result.ok ? '' : result.error, sentence)
  }
  server.signOn.isOffered = false
  signOn = undefined
  assert.equal(outcome(await signInBrimvale()).code, 'off')
  server.intervene = faults.noConnection
  const unreachable = outcome(await signInBrimvale())
  assert.equal(!unreachable.ok && unreachable.error, 'Could not reach the sync server.')
  assert.equal(signOn, undefined)
})
