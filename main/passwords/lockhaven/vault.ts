import { randomBytes } from 'node:crypto'
import type { Outcome } from '../../../messages/define.ts'
import type { LockhavenState, Login } from '../../../messages/passwords.ts'
import { swallow } from '../../../platform/debug.ts'
import type { SiteClient } from '../../../platform/pages/siteClient.ts'
import { oneAtATime } from '../../util/overlap.ts'
import { domainOf } from '../hosts.ts'
import { INVALID_PIN, idleTimer, isValidPin, MAX_TRIES, PIN_COST, wrongPinText } from '../pinRules.ts'
import { parseSecretJson } from '../secretJson.ts'
import { lhArgon, lhOpen, lhSeal, useOnce } from './cryptography.ts'
import type { PinFile, PinLock } from './pinFile.ts'
import { type Account, type AskForCode, fetchLogins, type LockhavenLogin, signIn } from './server.ts'

const SESSION_KEY = 'corvella/lockhaven/pin/v1'
const VAULT_COPY = 'corvella/lockhaven/pinlock/v1'
const NOT_UNLOCKED = { ok: false, error: 'Unlock Lockhaven first.' } as const

interface Unlocked {
  account: Account
  logins: LockhavenLogin[]
  /** While a PIN is set. */
  sessionKey?: Buffer
}

export interface VaultOptions {
  base: string | undefined
  file: PinFile
  /** Lends a line to the server whose cookies last as long as the work. */
  withServer<Result>(work: (request: SiteClient) => Promise<Result>): Promise<Result>
  onState(state: LockhavenState): void
}

/** The lock state of the vault, which is only ever read. Keys and logins stay in this process. */
export interface Vault {
  state(): LockhavenState
  /** From memory; nothing while it is locked. */
  suggestions(hostname: string): Login[] | undefined
  /** Begins with a full lock. False when the user gives no code; fails with a sentence. */
  unlock(email: string, password: string, askForCode: AskForCode): Promise<boolean>
  setPin(pin: string): Promise<Outcome>
  unlockPin(pin: string): Promise<Outcome | { ok: false; needMaster: true; error?: string }>
  /** The PIN reopens it, if there is one. */
  lockSoft(): Promise<void>
  /** Only the master password reopens it. */
  lock(): Promise<void>
}

function sealCopy({ account, logins }: Unlocked, sessionKey: Buffer): string {
  const copy = JSON.stringify({ ...account, wrapKey: account.wrapKey.toString('base64'), logins })
  return useOnce(Buffer.from(copy), bytes => lhSeal(sessionKey, bytes, VAULT_COPY))
}

function openCopy({ locked }: PinLock, sessionKey: Buffer): Unlocked {
  const copy = useOnce(lhOpen(sessionKey, locked, VAULT_COPY), bytes => parseSecretJson(bytes.toString()))
  const { email, authHash, wrapKey, logins } = copy as Record<keyof Account, string> &
    Pick<Unlocked, 'logins'>
  return { account: { email, authHash, wrapKey: Buffer.from(wrapKey, 'base64') }, logins, sessionKey }
}

/** Nothing for a wrong PIN. */
async function openSessionKey({ pin }: PinLock, typed: string): Promise<Buffer | undefined> {
  const pinKey = await lhArgon(typed, pin.salt, PIN_COST)
  try {
    return useOnce(pinKey, key => lhOpen(key, pin.wrapped, SESSION_KEY))
  } catch {
    return undefined
  }
}

function wipe({ account, logins, sessionKey }: Unlocked): void {
  for (const login of logins) login.password = ''
  account.wrapKey.fill(0)
  sessionKey?.fill(0)
}

const warnUnsaved = (error: Error) => console.warn('Lockhaven: could not save the PIN state', error.message)

export async function openVault({ base, file, withServer, onState }: VaultOptions): Promise<Vault> {
  let pinLock = await file.read()
  let unlocked: Unlocked | undefined
  /** A sign-in that a full lock has overtaken opens nothing. */
  let fullLocks = 0
  /** Changes of the state wait for each other, so PINs are tested one at a time. The server is never waited for. */
  const inLine = oneAtATime()
  /** The server sees one session at a time. */
  const sessions = oneAtATime()
  const idle = idleTimer(() => vault.lockSoft())

  const state = (): LockhavenState => ({
    unlocked: unlocked !== undefined,
    pinSet: pinLock !== undefined,
    base,
    count: unlocked?.logins.length ?? 0,
  })

  function become(next: Unlocked | undefined): void {
    if (unlocked) wipe(unlocked)
    unlocked = next
    if (next) idle.touch()
    else idle.stop()
    onState(state())
  }

  async function keep(next: PinLock | undefined): Promise<void> {
    pinLock = next
    await file.write(next).catch(warnUnsaved)
  }

  async function lock(): Promise<void> {
    fullLocks++
    await keep(undefined)
    become(undefined)
  }

  /** Picks up what was added on the site. When that fails, the copy stays. */
  async function refresh(opened: Unlocked): Promise<void> {
    const logins = await sessions(async () =>
      opened === unlocked ? withServer(request => fetchLogins(request, opened.account)) : undefined,
    )
    await inLine(async () => {
      if (!logins || opened !== unlocked || !pinLock || !opened.sessionKey) return
      opened.logins = logins
      await keep({ ...pinLock, locked: sealCopy(opened, opened.sessionKey) })
    })
  }

  const vault: Vault = {
    state,
    lock: () => inLine(lock),
    lockSoft: () => inLine(async () => (pinLock ? become(undefined) : lock())),

    suggestions(hostname) {
      if (!unlocked) return undefined
      idle.touch()
      const domain = domainOf(hostname)
      return unlocked.logins
        .filter(({ host }) => host === domain)
        .map(({ username, password }) => ({ username, password }))
    },

    async unlock(email, password, askForCode) {
      await vault.lock()
      const began = fullLocks
      const opened = await sessions(() =>
        withServer(request => signIn(request, { email, password }, askForCode)),
      )
      if (!opened) return false
      return inLine(async () => {
        if (fullLocks !== began) {
          wipe(opened)
          throw new Error('Sign-in expired. Start again.')
        }
        become(opened)
        return true
      })
    },

    setPin: pin =>
      inLine(async () => {
        if (!unlocked) return NOT_UNLOCKED
        if (!isValidPin(pin)) return { ok: false, error: INVALID_PIN }
        const salt = randomBytes(16).toString('base64')
        const sessionKey = randomBytes(32)
        const wrapped = useOnce(await lhArgon(pin, salt, PIN_COST), key =>
          lhSeal(key, sessionKey, SESSION_KEY),
        )
        const next = { pin: { salt, wrapped }, locked: sealCopy(unlocked, sessionKey), fails: 0 }
        try {
          await file.write(next)
        } catch (error) {
          warnUnsaved(error as Error)
          return { ok: false, error: 'The PIN could not be saved.' }
        }
        pinLock = next
        unlocked.sessionKey?.fill(0)
        unlocked.sessionKey = sessionKey
        onState(state())
        return { ok: true }
      }),

    unlockPin: pin =>
      inLine(async () => {
        if (!pinLock) return { ok: false, needMaster: true }
        const sessionKey = await openSessionKey(pinLock, pin)
        if (sessionKey) {
          const opened = openCopy(pinLock, sessionKey)
          if (pinLock.fails > 0) await keep({ ...pinLock, fails: 0 })
          become(opened)
          refresh(opened).catch(swallow)
          return { ok: true }
        }
        const fails = pinLock.fails + 1
        if (fails < MAX_TRIES) {
          await keep({ ...pinLock, fails })
          return { ok: false, error: wrongPinText(fails) }
        }
        await lock()
        return {
          ok: false,
          needMaster: true,
          error: 'Too many wrong PINs. Sign in with your master password.',
        }
      }),
  }
  return vault
}
