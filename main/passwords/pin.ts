import { randomBytes, scrypt, timingSafeEqual } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import writeFileAtomic from 'write-file-atomic'
import { isRecord } from '../../messages/define.ts'
import type { PinAnswer } from '../../messages/passwords.ts'
import { swallow } from '../../platform/debug.ts'
import { refuse } from '../util/answers.ts'
import { argon2id } from '../util/argon2.ts'
import { oneAtATime } from '../util/overlap.ts'
import { INVALID_PIN, idleTimer, isValidPin, MAX_TRIES, PIN_COST, wrongPinText } from './pinRules.ts'

const LOCK_MS = 30_000
/** Old versions began with this PIN. It opens nothing: a record of it counts as no PIN at all. */
const OLD_DEFAULT = '6294'

interface PinRecord {
  kdf?: unknown
  salt: string
  hash: string
}

/** The lock of the built-in store, for all windows. It guards the store, but is not its key. */
export interface PasswordPin {
  status(): Promise<{ set: boolean; unlocked: boolean }>
  readonly unlocked: boolean
  /** Asked at each use of the saved passwords, so it starts the idle time anew. */
  isUnlocked(): boolean
  verify(pin: string): Promise<PinAnswer>
  create(pin: string): Promise<PinAnswer>
  change(current: string, next: string): Promise<PinAnswer>
  lock(): void
}

const isLegacy = ({ kdf }: PinRecord) => kdf !== 'argon2id'

const legacyHash = (pin: string, salt: string) =>
  new Promise<Buffer>((resolve, reject) => {
    scrypt(pin, salt, 32, { N: 16_384, r: 8, p: 1 }, (error, hash) => (error ? reject(error) : resolve(hash)))
  })

async function matches(record: PinRecord, pin: string): Promise<boolean> {
  const expected = Buffer.from(record.hash, 'hex')
  const actual = isLegacy(record)
    ? await legacyHash(pin, record.salt)
    : await argon2id(pin, Buffer.from(record.salt, 'base64'), PIN_COST)
  return expected.length === actual.length && timingSafeEqual(expected, actual)
}

async function readRecord(file: string): Promise<PinRecord | undefined> {
  const stored: unknown = await readFile(file, 'utf8').then(JSON.parse).catch(swallow)
  if (!isRecord(stored) || typeof stored.salt !== 'string' || typeof stored.hash !== 'string')
    return undefined
  const record = { kdf: stored.kdf, salt: stored.salt, hash: stored.hash }
  return isLegacy(record) && (await matches(record, OLD_DEFAULT)) ? undefined : record
}

async function writeRecord(file: string, pin: string): Promise<void> {
  const salt = randomBytes(16)
  const hash = await argon2id(pin, salt, PIN_COST)
  const record = { kdf: 'argon2id', salt: salt.toString('base64'), hash: hash.toString('hex') }
  await writeFileAtomic(file, JSON.stringify(record), { mode: 0o600 })
}

export function openPin(file: string, onState: (unlocked: boolean) => void): PasswordPin {
  let unlocked = false
  let failures = 0
  let lockedUntil = 0
  const idle = idleTimer(lock)
  /** Tries that come together would all be tested before the first one counts. */
  const inLine = oneAtATime()

  function lock(): void {
    idle.stop()
    unlocked = false
    onState(false)
  }

  function unlock(): PinAnswer {
    unlocked = true
    failures = 0
    idle.touch()
    onState(true)
    return { ok: true }
  }

  function isUnlocked(): boolean {
    if (unlocked) idle.touch()
    return unlocked
  }

  async function test(pin: string): Promise<PinAnswer> {
    const seconds = Math.ceil((lockedUntil - Date.now()) / 1000)
    if (seconds > 0) return refuse(`Too many wrong PINs. Try again in ${seconds} seconds.`)
    const record = await readRecord(file)
    if (!record) return { ok: false, notSet: true, error: 'Create a PIN first.' }
    if (await matches(record, pin)) {
      // The old record goes on working if this fails.
      if (isLegacy(record)) await writeRecord(file, pin).catch(swallow)
      return { ok: true }
    }
    if (++failures < MAX_TRIES) return refuse(wrongPinText(failures))
    failures = 0
    lockedUntil = Date.now() + LOCK_MS
    return refuse(`Too many wrong PINs. Locked for ${LOCK_MS / 1000} seconds.`)
  }

  return {
    status: async () => ({ set: (await readRecord(file)) !== undefined, unlocked }),
    get unlocked() {
      return unlocked
    },
    isUnlocked,
    lock,

    verify: pin =>
      inLine(async () => {
        if (isUnlocked()) return { ok: true }
        const answer = await test(pin)
        return answer.ok ? unlock() : answer
      }),

    create: pin =>
      inLine(async () => {
        if (!unlocked && (await readRecord(file))) return refuse('A PIN is already set.')
        if (!isValidPin(pin)) return refuse(INVALID_PIN)
        await writeRecord(file, pin)
        return unlock()
      }),

    change: (current, next) =>
      inLine(async () => {
        const answer = await test(current)
        if (!answer.ok) return answer
        if (!isValidPin(next)) return refuse('The new PIN must be 4 to 8 digits.')
        await writeRecord(file, next)
        return unlock()
      }),
  }
}
