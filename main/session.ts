import { readFileSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import writeFileAtomic from 'write-file-atomic'
import type { SavedSession } from '../messages/session.ts'
import type { NativeWindow } from '../platform/windows/nativeWindow.ts'
import { userDataPath } from './program.ts'

const VERSION = 2
/** With the time that a write takes, a killed program loses less than two seconds. */
const SAVE_DELAY = 1000
const ANSWER_LIMIT = 1000

type Read = { session?: SavedSession } | { damaged: true }

const file = () => join(userDataPath, 'sessionRestore.json')

/** The file as the last run left it, for a copy when it turns out to be damaged. */
let readText = ''
let latest: SavedSession | undefined
let writtenState = ''
let timer: NodeJS.Timeout | undefined
let writing = Promise.resolve()

const isObject = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

const isTask = (value: unknown): boolean =>
  isObject(value) &&
  Array.isArray(value.tabs) &&
  value.tabs.every(tab => isObject(tab) && typeof tab.url === 'string')

/** Tells a session of this version from one that a newer program wrote, and from damage. */
export function parseSession(text: string): Read {
  if (text === '') return {}
  const stored: unknown = JSON.parse(text)
  if (!isObject(stored) || !isObject(stored.state)) return { damaged: true }
  const { tasks } = stored.state
  if (stored.version !== undefined && stored.version !== VERSION) return {}
  if (!Array.isArray(tasks) || !tasks.every(isTask)) return { damaged: true }
  return { session: { tasks } as unknown as SavedSession }
}

async function backUp(): Promise<string | undefined> {
  const copy = join(userDataPath, `sessionRestoreBackup-${Date.now()}.json`)
  try {
    await writeFile(copy, readText)
    return copy
  } catch (error) {
    console.error('The session could not be backed up:', error)
    return undefined
  }
}

async function write(session: SavedSession): Promise<void> {
  const state = JSON.stringify(session)
  if (state === writtenState) return
  try {
    await writeFileAtomic(file(), `{"version":${VERSION},"state":${state},"saveTime":${Date.now()}}`)
    writtenState = state
  } catch (error) {
    console.warn('The session could not be saved:', error)
  }
}

/** The file with all tasks and tabs. Every window knows them all, so any window can tell what belongs in it. */
export const session = {
  /** Reads what the last run left. Whatever can't be used is kept as a copy before anything is written over it. */
  async read(): Promise<{ session?: SavedSession; isDamaged?: boolean; backup?: string }> {
    try {
      readText = readFileSync(file(), 'utf8')
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return {}
      console.warn('failed to read session restore data', error)
      return { isDamaged: true }
    }
    try {
      const read = parseSession(readText)
      if ('damaged' in read) return { isDamaged: true, backup: await backUp() }
      if (!read.session && readText !== '') await backUp()
      latest = read.session
      return read
    } catch (error) {
      console.warn('restoring session failed: ', error)
      return { isDamaged: true, backup: await backUp() }
    }
  },

  backUp,

  /** The newest state that a window told. */
  get latest(): SavedSession | undefined {
    return latest
  },

  /** Something changed: the file follows soon. */
  changed(currentWindow: () => NativeWindow | undefined): void {
    if (timer) return
    timer = setTimeout(() => {
      timer = undefined
      session.saveFrom(currentWindow())
    }, SAVE_DELAY)
  },

  /** Saves what a window knows, at once. */
  async saveFrom(window: NativeWindow | undefined): Promise<void> {
    if (!window?.isLoaded) return
    const limit = sleep(ANSWER_LIMIT, undefined, { ref: false })
    const answer = await Promise.race([window.ask('read-session', undefined), limit]).catch(() => undefined)
    if (!answer) return
    latest = answer
    writing = writing.then(() => write(answer))
    await writing
  },
}
