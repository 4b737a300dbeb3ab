import { readFileSync, statSync } from 'node:fs'

/** Nobody's files are too large for these, and a damaged one can't fill the memory. */
export const MAX_BOOKMARKS = 50_000
export const MAX_HISTORY_ROWS = 100_000

/** The history forgets what was not visited for so long. */
export const RETENTION_DAYS = 42

export function readText(file: string, maxBytes: number): string {
  if (statSync(file).size > maxBytes) throw new Error('file too large')
  return readFileSync(file, 'utf8').replace(/^\ufeff/, '')
}

export const readJson = (file: string, maxBytes: number): unknown => JSON.parse(readText(file, maxBytes))
