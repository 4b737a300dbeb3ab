import type { ExtensionError } from '../../messages/extensions.ts'

const REPEATS_WITHIN = 2000
const MAX_WARNINGS = 30

type Place = Pick<ExtensionError, 'url' | 'line'>

function append(list: ExtensionError[], entry: ExtensionError, most: number, isSame: boolean): void {
  const newest = list.at(-1)
  if (isSame && newest?.message === entry.message && entry.time - newest.time < REPEATS_WITHIN) {
    Object.assign(newest, { count: (newest.count ?? 1) + 1, time: entry.time })
    return
  }
  list.push(entry)
  list.splice(0, list.length - most)
}

const textOf = (message: unknown, length: number) =>
  (String(message ?? '') || 'Unknown error').slice(0, length)

/** What has gone wrong with one extension in this run. */
export class ErrorLog {
  errors: ExtensionError[] = []
  /** What web pages have reported under its name. */
  unverified: ExtensionError[] = []
  warnings: string[] = []

  add(message: unknown, source = 'extension', place?: Place): void {
    const entry = { message: textOf(message, 4000), source, time: Date.now(), ...place }
    append(this.errors, entry, 50, this.errors.at(-1)?.source === source)
  }

  addUnverified(message: unknown, source = 'web page', place?: Place): void {
    const entry = { message: textOf(message, 1000), source, time: Date.now(), ...place }
    append(this.unverified, { ...entry, unverified: true }, 20, true)
  }

  setWarnings(lines: string[]): void {
    this.warnings = [...new Set(lines)].slice(-MAX_WARNINGS)
  }
}
