import { lstatSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { setTimeout as sleep } from 'node:timers/promises'
import { swallow } from '../../platform/debug.ts'
import { removeFolder } from '../util/removeFolder.ts'
import { startCopy } from './launch.ts'
import { isAlive, isGuestFolder } from './profile.ts'

/** With this first argument the program opens nothing: it waits for a guest's process to end and removes its folder. */
export const GUEST_CLEANER = '--clean-guest-folder'

const TICK = 500
const TICKS_TO_WAIT = 240
const LAST_TICK = 301

/** The last thing that a guest does. What is still held open is left to a process of its own. */
export function removeGuestFolder(folder: string): void {
  if (!isGuestFolder(folder)) return
  try {
    removeFolder(folder)
  } catch (error) {
    swallow(error)
    startCopy([GUEST_CLEANER, String(process.pid), folder])
  }
}

/** Takes the guest's process id and its folder as the last two arguments, and gives the exit code. */
export async function runGuestCleaner(args: readonly string[]): Promise<number> {
  const [pid = '', folder = ''] = args.slice(-2)
  if (!isGuestFolder(folder)) return 1
  for (let tick = 1; tick <= LAST_TICK; tick++) {
    await sleep(TICK)
    if (tick < TICKS_TO_WAIT && isAlive(Number.parseInt(pid, 10))) continue
    if (!lstatSync(folder, { throwIfNoEntry: false })?.isDirectory()) break
    try {
      await rm(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: TICK })
      break
    } catch (error) {
      swallow(error)
    }
  }
  return 0
}
