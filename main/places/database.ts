import { randomUUID } from 'node:crypto'
import { existsSync, renameSync } from 'node:fs'
import { deflateRawSync, inflateRawSync } from 'node:zlib'
import Sqlite from 'better-sqlite3'
import type { Place, PlaceFields, PlacesSession } from '../../messages/places/places.ts'
import { tokenize } from './tokenize.ts'

/** A place to be stored. Colour and text stay as they are when absent. */
export interface PlaceDraft extends Omit<Place, 'id'>, Pick<PlaceFields, 'color' | 'extractedText'> {
  /** Absent for a new place. */
  id?: number
}

interface Row extends Omit<Place, 'isBookmarked' | 'tags'> {
  isBookmarked: 0 | 1
  /** Tags hold no white space: spaces part them. */
  tags: string
}

const noTags: readonly string[] = []

/**
 * `page_words` finds the pages that hold a word. It keeps neither texts nor positions, and gets the stems ready-made:
 * its own splitting only has to take them apart at the spaces again.
 */
const schema = `
  CREATE TABLE places (
    id INTEGER PRIMARY KEY,
    url TEXT NOT NULL UNIQUE,
    title TEXT NOT NULL,
    color TEXT,
    visitCount INTEGER NOT NULL,
    lastVisit INTEGER NOT NULL,
    isBookmarked INTEGER NOT NULL,
    tags TEXT NOT NULL
  );
  CREATE TABLE page_text (id INTEGER PRIMARY KEY, text BLOB NOT NULL);
  CREATE VIRTUAL TABLE page_words USING fts5 (
    words, content = '', contentless_delete = 1, detail = none, tokenize = 'ascii'
  );
  INSERT INTO page_words (page_words, rank) VALUES ('deletemerge', 50);
  PRAGMA user_version = 1;
`

const sessionsSchema = `
  DROP TABLE IF EXISTS sessions;
  CREATE TABLE sessions (
    number INTEGER PRIMARY KEY,
    id TEXT NOT NULL UNIQUE,
    changes INTEGER NOT NULL,
    forgotUntil INTEGER NOT NULL DEFAULT 0
  );
  CREATE TRIGGER forget_sessions AFTER INSERT ON sessions BEGIN
    DELETE FROM sessions WHERE number <= NEW.number - 200;
  END;
  PRAGMA user_version = 3;
`

const codeOf = (error: unknown): string => (error instanceof Sqlite.SqliteError ? error.code : '')

/** Whether the file itself is broken, so that no later try can succeed. */
export const isDamage = (error: unknown): boolean => /^SQLITE_(CORRUPT|NOTADB)/.test(codeOf(error))

/** Whether another program holds the file. */
export const isInUse = (error: unknown): boolean => /^SQLITE_(BUSY|LOCKED)/.test(codeOf(error))

/** Moves a damaged database out of the way, with its log, and gives its new path. */
export function setAside(file: string): string {
  const time = new Date().toISOString().slice(0, 19).replaceAll(':', '-')
  const aside = file.replace(/\.sqlite$/, `.damaged-${time}.sqlite`)
  for (const part of ['', '-wal']) {
    if (existsSync(file + part)) renameSync(file + part, aside + part)
  }
  return aside
}

export type PlacesDatabase = ReturnType<typeof openDatabase>

export function openDatabase(file: string) {
  // A program that is just ending needs a moment to let the file go.
  const db = new Sqlite(file, { timeout: 2000 })
  try {
    // The only user keeps its lock, so that a second one is refused and no shared memory is needed.
    db.pragma('locking_mode = EXCLUSIVE')
    db.pragma('journal_mode = WAL')
    // A visit that was answered is on the disk.
    db.pragma('synchronous = FULL')
    // A deleted page's address and text would stay in the file until something else took their place.
    db.pragma('secure_delete = ON')
    // The log of a large change, such as an import, would stay as large as it was.
    db.pragma(`journal_size_limit = ${16 * 1024 * 1024}`)
    const version = Number(db.pragma('user_version', { simple: true }))
    db.transaction(() => {
      if (version < 1) db.exec(schema)
      if (version < 3) db.exec(sessionsSchema)
    })()
    return prepare(db)
  } catch (error) {
    db.close()
    throw error
  }
}

function prepare(db: Sqlite.Database) {
  const readRows = db.prepare<[], Row>(
    'SELECT id, url, title, visitCount, lastVisit, isBookmarked, tags FROM places',
  )
  // Two plain statements: one that does both would make SQLite write out the words of every page on their own.
  const addPlace = db.prepare(
    `INSERT INTO places (title, color, visitCount, lastVisit, isBookmarked, tags, url, id) VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
  )
  const updatePlace = db.prepare(
    `UPDATE places SET title = ?, color = coalesce(?, color), visitCount = ?, lastVisit = ?, isBookmarked = ?, tags = ?
    WHERE url = ? AND id = ?`,
  )
  const removePlace = db.prepare('DELETE FROM places WHERE id = ?')
  const readText = db.prepare<[number], Buffer>('SELECT text FROM page_text WHERE id = ?').pluck()
  const saveText = db.prepare('REPLACE INTO page_text (id, text) VALUES (?, ?)')
  const removeText = db.prepare('DELETE FROM page_text WHERE id = ?')
  const findWord = db
    .prepare<[string], number>('SELECT rowid FROM page_words WHERE page_words MATCH ?')
    .pluck()
  const saveWords = db.prepare('REPLACE INTO page_words (rowid, words) VALUES (?, ?)')
  const removeWords = db.prepare('DELETE FROM page_words WHERE rowid = ?')
  const session = randomUUID()
  const countChange = db.prepare(
    `INSERT INTO sessions (id, changes) VALUES (?, 1) ON CONFLICT (id) DO UPDATE SET changes = changes + 1`,
  )
  const setForgotUntil = db.prepare('UPDATE sessions SET forgotUntil = max(forgotUntil, ?) WHERE id = ?')
  const readSessions = db.prepare<[], PlacesSession>(
    'SELECT id, changes, forgotUntil FROM sessions ORDER BY number',
  )

  function writeText(id: number, text: string): void {
    const packed = deflateRawSync(text, { level: 3 })
    // Most visits are to known pages, and most of those have not changed.
    if (readText.get(id)?.equals(packed)) return
    saveText.run(id, packed)
    saveWords.run(id, [...new Set(tokenize(text))].join(' '))
  }

  const valuesOf = ({ id = null, ...place }: Omit<PlaceDraft, 'id'> & { id?: number | null }) => [
    place.title,
    place.color === undefined ? null : JSON.stringify(place.color),
    place.visitCount,
    place.lastVisit,
    place.isBookmarked ? 1 : 0,
    place.tags.join(' '),
    place.url,
    id,
  ]

  return {
    /** Reads one by one, so that a damaged file gives what can still be read before it fails. */
    *readAll(): Generator<Place> {
      for (const row of readRows.iterate()) {
        const tags = row.tags === '' ? noTags : row.tags.split(' ')
        yield { ...row, isBookmarked: row.isBookmarked === 1, tags }
      }
    },

    /** Runs as a whole or not at all. What it wrote is on the disk when this returns. */
    transaction<Result>(work: () => Result): Result {
      return db.transaction(() => {
        countChange.run(session)
        return work()
      })()
    },

    /** Call it in a transaction that removes what nobody has visited since a time. */
    forgetUntil(time: number): void {
      setForgotUntil.run(time, session)
    },

    /** The latest sessions, this one last. */
    sessions(): PlacesSession[] {
      const known = readSessions.all()
      if (known.at(-1)?.id === session) return known
      countChange.run(session)
      return readSessions.all()
    },

    save(draft: PlaceDraft): Place {
      const { color, extractedText, ...place } = draft
      const id = place.id ?? Number(addPlace.run(valuesOf(draft)).lastInsertRowid)
      if (place.id !== undefined) updatePlace.run(valuesOf(draft))
      if (extractedText !== undefined) writeText(id, extractedText)
      return { ...place, id }
    },

    /** Takes over places from another database, under their old ids. */
    restore(places: readonly Place[]): void {
      for (const place of places) addPlace.run(valuesOf(place))
    },

    remove({ id }: Place): void {
      removePlace.run(id)
      removeText.run(id)
      removeWords.run(id)
    },

    /**
     * Takes the words of removed pages out of the file, where the index keeps them until it is written anew: a fifth of a
     * second for 20,000 pages. `shrinks` is slow while much is left: for the clearing of everything.
     */
    purge(shrinks = false): void {
      db.exec(`INSERT INTO page_words (page_words) VALUES ('optimize')`)
      if (shrinks) db.exec('VACUUM')
      db.pragma('wal_checkpoint(TRUNCATE)')
    },

    text(id: number): string {
      const packed = readText.get(id)
      return packed ? inflateRawSync(packed).toString() : ''
    },

    /** The ids of the places whose page text holds a token. */
    idsWithToken(token: string): number[] {
      return findWord.all(`"${token}"`)
    },

    close(): void {
      db.close()
    },
  }
}
