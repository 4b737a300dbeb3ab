import { readFileSync } from 'node:fs'
import { rename, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import writeFileAtomic from 'write-file-atomic'
import { isRecord } from '../../messages/define.ts'
import type { SavedSession, WindowSession } from '../../messages/windows/session.ts'
import { swallow } from '../../platform/debug.ts'
import { withinLimit } from '../../platform/timeLimit.ts'
import { userDataPath } from '../util/program.ts'

const VERSION = 2
/** With the time that a write takes, a killed program loses less than two seconds. */
const SAVE_DELAY = 1000
/** After a write that failed. Nobody may change anything before a full disk has room again. */
const RETRY_DELAY = 5000
const ANSWER_LIMIT = 1000

type Read = { session?: SavedSession } | { damaged: true }

const file = () => join(userDataPath, 'sessionRestore.json')

/** The file as the last run left it, for a copy when it turns out to be damaged. */
let readText = ''
let latest: WindowSession | undefined
let isForRestart = false
let writtenState = ''
let hasFailed = false
let timer: NodeJS.Timeout | undefined
let writing = Promise.resolve()

/** Every window knows all tasks and tabs. */
export interface SessionWindow {
  readonly isLoaded: boolean
  ask(name: 'read-session', data: undefined): Promise<WindowSession | undefined>
  send(name: 'session-not-saved'): void
}

const isTask = (value: unknown): boolean =>
  isRecord(value) &&
  Array.isArray(value.tabs) &&
  value.tabs.every(tab => isRecord(tab) && typeof tab.url === 'string')

/** Tells a session of this version from one that a newer program wrote, and from damage. */
export function parseSession(text: string): Read {
  if (text === '') return {}
  const stored: unknown = JSON.parse(text)
  if (!isRecord(stored)) return { damaged: true }
  if (stored.version !== undefined && stored.version !== VERSION) return {}
  const tasks = isRecord(stored.state) ? stored.state.tasks : undefined
  if (!Array.isArray(tasks) || !tasks.every(isTask)) return { damaged: true }
  return { session: { tasks } as unknown as SavedSession }
}

const backupPath = () => join(userDataPath, `sessionRestoreBackup-${Date.now()}.json`)

async function backUp(): Promise<string | undefined> {
  const copy = backupPath()
  try {
    await writeFile(copy, readText)
    return copy
  } catch (error) {
    console.error('The session could not be backed up:', error)
    return undefined
  }
}

function withoutForgotten({ tasks, forgottenTasks }: WindowSession): SavedSession {
  if (isForRestart) return { tasks }
  return { tasks: tasks.map(task => (forgottenTasks.includes(task.id) ? { ...task, tabs: [] } : task)) }
}

async function write(session: SavedSession, from: SessionWindow): Promise<void> {
  const state = JSON.stringify(session)
  if (state === writtenState) return
  try {
    await writeFileAtomic(file(), `{"version":${VERSION},"state":${state},"saveTime":${Date.now()}}`)
    writtenState = state
    hasFailed = false
  } catch (error) {
    hasFailed = true
    console.warn('The session could not be saved:', error)
    from.send('session-not-saved')
  }
}

/** The file with all tasks and tabs. */
export const session = {
  /** Reads what the last run left. Whatever can't be used is kept as a copy before anything is written over it. */
  async read(): Promise<{ session?: SavedSession; isDamaged?: boolean; backup?: string }> {
    try {
      readText = readFileSync(file(), 'utf8')
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return {}
      console.warn('failed to read session restore data', error)
      // What can't be copied can still be moved out of the way of the next save.
      await rename(file(), backupPath()).catch(swallow)
      return {}
    }
    try {
      const read = parseSession(readText)
      if ('damaged' in read) return { isDamaged: true, backup: await backUp() }
      if (!read.session && readText !== '') await backUp()
      latest = read.session && { ...read.session, forgottenTasks: [] }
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

  /** What of it a new start brings back. */
  get forNextStart(): SavedSession | undefined {
    return latest && withoutForgotten(latest)
  },

  /** The program restarts itself: the user goes on with all that is open. */
  forgetNothing(): void {
    isForRestart = true
  },

  /** Something changed: the file follows soon, from the first of the windows that answers. */
  changed(openWindows: () => readonly SessionWindow[], delay = SAVE_DELAY): void {
    if (timer) return
    timer = setTimeout(async () => {
      timer = undefined
      const windows = openWindows()
      for (const window of windows) {
        if (!(await session.saveFrom(window))) continue
        if (hasFailed) session.changed(openWindows, RETRY_DELAY)
        return
      }
      // One that hangs, or that the engine is about to open again, knows what is still to be saved.
      if (windows.length > 0) session.changed(openWindows)
    }, delay)
  },

  /** Saves what a window knows, at once; false when it does not tell. */
  async saveFrom(window: SessionWindow): Promise<boolean> {
    if (!window.isLoaded) return false
    const answer = await withinLimit(window.ask('read-session', undefined), ANSWER_LIMIT).catch(swallow)
    if (!answer) return false
    latest = answer
    const saved = withoutForgotten(answer)
    writing = writing.then(() => write(saved, window))
    await writing
    return true
  },
}
