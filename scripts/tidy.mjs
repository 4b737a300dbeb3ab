import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

const SIGNALS = { SIGHUP: 129, SIGINT: 130, SIGTERM: 143 }

function endProcessesWith(mark) {
  // Only Linux tells a process's environment. Elsewhere the terminal ends what it started.
  if (process.platform !== 'linux') return
  for (const pid of readdirSync('/proc').filter(name => /^\d+$/.test(name))) {
    try {
      if (readFileSync(`/proc/${pid}/environ`, 'utf8').includes(mark)) process.kill(Number(pid), 'SIGKILL')
    } catch {
      // It has ended by itself, or belongs to another user.
    }
  }
}

/** What was ended just now may write for a moment longer. A folder that stays all the same is no failed run. */
function remove(folder) {
  for (let tries = 5; tries > 0; tries--) {
    try {
      return rmSync(folder, { recursive: true, force: true, maxRetries: 2 })
    } catch (error) {
      if (tries === 1) console.warn(`Temporary files are left: ${error.message}`)
    }
  }
}

/**
 * Leaves nothing behind: what this script starts from now on keeps its temporary files in one folder, and when
 * the script ends, for whatever reason, those processes and the folder go with it.
 */
export function tidyUpAtExit() {
  const folder = mkdtempSync(join(tmpdir(), 'corvella-run-'))
  process.env.TMPDIR = folder
  for (const [signal, code] of Object.entries(SIGNALS)) process.once(signal, () => process.exit(code))
  // A signal that ends npm alone never reaches its script.
  const parent = process.ppid
  setInterval(() => process.ppid !== parent && process.exit(1), 1000).unref()
  process.once('exit', () => {
    endProcessesWith(`TMPDIR=${folder}`)
    remove(folder)
  })
}
