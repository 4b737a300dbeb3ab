import { readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { Browser } from '../../test/support/browser.ts'
import { keepTrying } from '../../test/support/wait.ts'

/** Measures how long the main process of a browser that is started with `environment` stands still. */
export function watchPauses(folder: string) {
  const result = join(folder, 'stall')
  return {
    environment: { NODE_OPTIONS: `--import=${new URL('stalls.mjs', import.meta.url)}`, STALL_FILE: result },
    /** In milliseconds, since it was last asked. */
    async longest({ processId }: Browser): Promise<number> {
      rmSync(result, { force: true })
      process.kill(processId!, 'SIGUSR2')
      // Kept as a text, since right after the last question the answer is 0.
      return Number(await keepTrying('the longest pause', () => readFileSync(result, 'utf8')))
    },
  }
}
