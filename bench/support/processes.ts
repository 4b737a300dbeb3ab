import { readdirSync, readFileSync } from 'node:fs'

/** The process's own share of memory, in MB; nothing for one that has just ended. */
export function memoryOf(pid: string): number {
  try {
    const [, size] = /^Pss:\s+(\d+)/m.exec(readFileSync(`/proc/${pid}/smaps_rollup`, 'utf8')) ?? []
    return Number(size) / 1024
  } catch {
    return 0
  }
}

function parentOf(pid: string): string | undefined {
  try {
    return /^PPid:\s+(\d+)/m.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))?.[1]
  } catch {
    return undefined
  }
}

/** All that a process has started, and what those have. */
export function descendantsOf(pid: string): string[] {
  const processes = readdirSync('/proc').filter(name => /^\d+$/.test(name))
  const children = processes.filter(each => parentOf(each) === pid)
  return children.flatMap(child => [child, ...descendantsOf(child)])
}

/** Of all that a process has started, in MB. */
export const memoryBelow = (pid: string): number =>
  descendantsOf(pid).reduce((sum, each) => sum + memoryOf(each), 0)

/** The system counts in hundredths of a second. */
const TICK = 10

/** How long a process has kept a core busy since it began, in milliseconds; nothing for one that has just ended. */
export function busyTimeOf(pid: string): number {
  try {
    // The name before the bracket may hold blanks.
    const fields = readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ').at(-1)!.split(' ')
    return (Number(fields[11]) + Number(fields[12])) * TICK
  } catch {
    return 0
  }
}
