import { rename } from 'node:fs/promises'
import { setTimeout as sleep } from 'node:timers/promises'

const BUSY = ['EPERM', 'EBUSY', 'EACCES']

/** Other programs, such as a virus scanner, can hold a file or a folder for a moment. */
export async function renameWhenFree(
  from: string,
  to: string,
  { attempts, pause }: { attempts: number; pause: number },
): Promise<void> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await rename(from, to)
    } catch (error) {
      if (attempt === attempts || !BUSY.includes((error as NodeJS.ErrnoException).code ?? '')) throw error
    }
    await sleep(pause)
  }
}
