import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { withinLimit } from '../../platform/timeLimit.ts'

export interface StoreOptions<Value> {
  /** Full path of the JSON file. */
  file: string
  /** Makes a value from what the file holds, leaving out what is no good; nothing when none of it can be used. */
  read(stored: unknown): Value | undefined
  /** The value of a file that does not exist. */
  empty(): Value
  /** How long changes are collected before the file is written. */
  delay?: number
  /** For files with secrets. */
  mode?: number
  /** Spaces of indentation, for a file that people read or edit; without it the file is one line. */
  indent?: number
  /** Told of a write that failed, in place of the console. The next change, or the quit, writes all again. */
  onError?(error: Error): void
}

export interface Store<Value> {
  value: Value
  /** Writes the value, some time soon. */
  save(): void
  /** Writes at once what is still waiting, and ends when it is on the disk or has failed. */
  flush(): Promise<void>
  /** Writes the value now and fails when it can't: for a change of which the user is told that it is kept. */
  commit(): Promise<void>
}

const FLUSH_LIMIT = 3000
const open = new Set<Store<unknown>>()

/** Where the files went that could not be read: nobody's data is written over. */
export const damagedCopies: string[] = []

let tellOfDamage = () => {}

/** Calls a function after each file that has to go there. */
export function onDamage(listener: () => void): void {
  tellOfDamage = listener
}

/** A copy alone would be joined by another one at each start, until something is written. */
function setAside(file: string): void {
  const aside = `${file.replace(/\.json$/, '')}-damaged-${Date.now()}.json`
  try {
    renameSync(file, aside)
    damagedCopies.push(aside)
    tellOfDamage()
  } catch (error) {
    console.warn(`${file} could not be kept aside:`, error)
  }
}

function readStored<Value>({ file, read, empty }: StoreOptions<Value>): Value {
  let text: string
  try {
    text = readFileSync(file, 'utf8')
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return empty()
    console.warn(`${file} could not be read:`, error)
    setAside(file)
    return empty()
  }
  if (text === '') return empty()
  try {
    // Some editors begin a text with a byte order mark.
    const value = read(JSON.parse(text.replace(/^\uFEFF/, '')))
    if (value !== undefined) return value
  } catch (error) {
    console.warn(`${file} is damaged:`, error)
  }
  setAside(file)
  return empty()
}

/**
 * A small file that holds one JSON value. It is read once, written whole through a temporary file, one write at a
 * time, and always with the newest value.
 */
export function openStore<Value>(options: StoreOptions<Value>): Store<Value> {
  const { file, delay = 250, mode, indent } = options
  const { onError = error => console.error(`${file} could not be written:`, error) } = options
  let timer: NodeJS.Timeout | undefined
  let isChanged = false
  let writing: Promise<void> | undefined
  /** Of the last write. */
  let failure: Error | undefined

  async function write(): Promise<void> {
    while (isChanged) {
      isChanged = false
      try {
        mkdirSync(dirname(file), { recursive: true })
        // The start reads files, and has no time for a library that writes them.
        const { default: writeFileAtomic } = await import('write-file-atomic')
        await writeFileAtomic(file, JSON.stringify(store.value, undefined, indent), { mode })
        failure = undefined
      } catch (error) {
        failure = error as Error
        onError(failure)
      }
    }
  }

  const store: Store<Value> = {
    value: readStored(options),
    save() {
      isChanged = true
      timer ??= setTimeout(store.flush, delay)
    },
    async flush() {
      clearTimeout(timer)
      timer = undefined
      if (failure) isChanged = true
      while (isChanged || writing) {
        writing ??= write().finally(() => {
          writing = undefined
        })
        await writing
      }
    },
    async commit() {
      isChanged = true
      await store.flush()
      if (failure) throw failure
    },
  }
  open.add(store)
  return store
}

/** Called as the program quits. */
export async function flushStores(): Promise<void> {
  const all = Promise.all([...open].map(store => store.flush()))
  await withinLimit(all, FLUSH_LIMIT)
}

/**
 * Removes what a killed program had begun to write. Call it before anybody writes in the folder. Texts there are the
 * user's, who may number copies of them.
 */
export function removeUnfinishedFiles(folder: string): void {
  const unfinished = readdirSync(folder).filter(name => /(?<!\.txt)\.\d{6,}$/.test(name))
  for (const name of unfinished) rmSync(join(folder, name), { force: true })
}
