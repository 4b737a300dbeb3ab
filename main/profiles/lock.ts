import { randomBytes } from 'node:crypto'
import { mkdir, readdir, rename, rm, rmdir, stat, writeFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { swallow } from '../../platform/debug.ts'
import { isAlive } from '../startup/profile.ts'

/** Nobody needs it this long: the owner's process id has gone to another program. */
const STALE_AFTER = 10_000
const WAIT_LIMIT = 15_000
const TRY_EVERY = 15
/** What a rename onto a folder that holds something fails with, on one system or another. */
const TAKEN = ['ENOTEMPTY', 'EEXIST', 'EPERM']

/**
 * Does some work while no other process does under the same lock.
 *
 * The lock is a folder that appears with its owner's file in it. A dead owner is removed by that file's name, which
 * is never given twice, so two processes that take over at the same moment can't remove each other's lock.
 */
export async function withLock<Value>(lock: string, work: () => Promise<Value>): Promise<Value> {
  const owner = `${process.pid}-${randomBytes(4).toString('hex')}`
  const deadline = Date.now() + WAIT_LIMIT
  while (!(await tryToTake(lock, owner))) {
    if (Date.now() > deadline) throw new Error(`${basename(lock, '.lock')} is busy (EBUSY)`)
    await removeDeadOwner(lock).catch(swallow)
    await sleep(TRY_EVERY)
  }
  try {
    return await work()
  } finally {
    await release(lock, owner).catch(swallow)
  }
}

async function tryToTake(lock: string, owner: string): Promise<boolean> {
  const prepared = `${lock}.${owner}`
  await mkdir(prepared)
  try {
    await writeFile(join(prepared, owner), '')
    await rename(prepared, lock)
    return true
  } catch (error) {
    await rm(prepared, { recursive: true, force: true })
    if (TAKEN.includes((error as NodeJS.ErrnoException).code ?? '')) return false
    throw error
  }
}

async function removeDeadOwner(lock: string): Promise<void> {
  const [owner] = await readdir(lock)
  if (owner === undefined) return rmdir(lock)
  const age = Date.now() - (await stat(join(lock, owner))).mtimeMs
  if (!isAlive(Number.parseInt(owner, 10)) || Math.abs(age) > STALE_AFTER) await release(lock, owner)
}

async function release(lock: string, owner: string): Promise<void> {
  await rm(join(lock, owner))
  // Fails when the next owner is in it already.
  await rmdir(lock)
}
