import { chmodSync, copyFileSync, existsSync, mkdtempSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import Sqlite from 'better-sqlite3'
import { isInUse } from '../places/database.ts'

/** The database itself, and the changes that are not yet in it. */
const PARTS = ['', '-wal', '-journal']
const MAX_COPIES = 3

/** The other browser has to be closed first. */
export class LockedError extends Error {
  constructor(browser: string) {
    super(`${browser} is using its files. Close ${browser} and try again.`)
  }
}

function stampOf(file: string): string {
  const parts = PARTS.map(part => statSync(file + part, { throwIfNoEntry: false }))
  return parts.map(part => part && `${part.size} ${part.mtimeMs}`).join()
}

function copyParts(file: string, copy: string): void {
  for (const part of PARTS) {
    rmSync(copy + part, { force: true })
    if (part !== '' && !existsSync(file + part)) continue
    copyFileSync(file + part, copy + part)
    chmodSync(copy + part, 0o600)
  }
}

/** Copies a database; again when the other browser wrote to it meanwhile, for such a copy is torn. */
function copyDatabase(file: string, copy: string, browser: string): void {
  for (let copies = 0; copies < MAX_COPIES; copies++) {
    const stamp = stampOf(file)
    copyParts(file, copy)
    if (stampOf(file) === stamp) return
  }
  throw new LockedError(browser)
}

/** What the user can make of a failure. */
function explain(error: unknown, file: string, browser: string): unknown {
  if (error instanceof Sqlite.SqliteError) {
    if (isInUse(error)) return new LockedError(browser)
    return new Error(`${basename(file)} could not be read (${error.message}).`)
  }
  const { code } = error as NodeJS.ErrnoException
  if (code === undefined) return error
  if (['EBUSY', 'EPERM', 'EACCES'].includes(code)) return new LockedError(browser)
  return new Error(`Could not copy ${basename(file)} (${code}).`)
}

/**
 * Reads a database of another browser, which may be using it: from a private copy, so that the file itself is never
 * opened. Of the copy nothing stays behind.
 */
export function withDatabase<Result>(
  file: string,
  browser: string,
  read: (database: Sqlite.Database) => Result,
): Result {
  const folder = mkdtempSync(join(tmpdir(), 'corvella-import-'))
  const copy = join(folder, 'copy.sqlite')
  let database: Sqlite.Database | undefined
  try {
    copyDatabase(file, copy, browser)
    database = new Sqlite(copy)
    return read(database)
  } catch (error) {
    throw explain(error, file, browser)
  } finally {
    database?.close()
    rmSync(folder, { recursive: true, force: true })
  }
}
