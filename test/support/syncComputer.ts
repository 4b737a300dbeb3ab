import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach } from 'node:test'
import type { EngineOptions, SyncEngine } from '../../main/sync/engine.ts'
import './quickScrypt.ts'
import { createSimulatedClock, type SimulatedClock } from './simulatedClock.ts'
import { mapAdapter, openTestEngine } from './syncEngine.ts'
import { createSyncServer, MAILBOX_PASSWORD, type SyncServer } from './syncServer.ts'

export const EMAIL = 'ada@example.com'
export const PASSPHRASE = 'correct horse'
export const NEW_PASSPHRASE = 'battery staple'

let base: string
export let clock: SimulatedClock
export let server: SyncServer

/** A computer with nothing but bookmarks, as a test of its account needs it. Each test has a new server and clock. */
export interface Computer {
  engine: SyncEngine
  folder: string
  bookmarks: Map<string, unknown>
  restart(options?: Partial<EngineOptions>): void
}

export function computer(name: string): Computer {
  const folder = join(base, name)
  const bookmarks = new Map<string, unknown>()
  const adapters = { bookmarks: mapAdapter(bookmarks) }
  const open = (options?: Partial<EngineOptions>) =>
    openTestEngine({ folder, clock, server, adapters }, options)
  const made: Computer = {
    engine: open(),
    folder,
    bookmarks,
    restart(options) {
      void made.engine.stop()
      made.engine = open(options)
    },
  }
  return made
}

beforeEach(() => {
  base = mkdtempSync(join(tmpdir(), 'corvella-sync-'))
  clock = createSimulatedClock()
  server = createSyncServer(clock)
})
afterEach(() => rmSync(base, { recursive: true }))

export async function signIn({ engine }: Computer, passphrase = PASSPHRASE) {
  const { status } = await engine.request('sync:signIn', { email: EMAIL, password: MAILBOX_PASSWORD })
  const isNew = status.passphraseMode === 'create'
  return engine.request(isNew ? 'sync:setupPassphrase' : 'sync:unlock', { passphrase })
}

export const syncNow = ({ engine }: Computer) => engine.request('sync:syncNow', undefined)
export const change = ({ engine }: Computer, rotate: boolean, current = PASSPHRASE, next = NEW_PASSPHRASE) =>
  engine.request('sync:changePassphrase', { current, next, rotate })

/** Ends when all have heard of each other's changes. */
export async function settle(...computers: Computer[]) {
  for (let round = 0; round < 3; round++) {
    for (const each of computers) {
      clock.pass(1000)
      assert.equal((await syncNow(each)).ok, true)
    }
  }
}
