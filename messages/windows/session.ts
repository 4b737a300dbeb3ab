import { fromWindow } from '../define.ts'
import type { SavedTask, TabState } from '../tabState.ts'

export interface SavedSession {
  tasks: SavedTask[]
}

/** Everything that a window knows but the private tabs. */
export interface WindowSession extends SavedSession {
  /** The tasks that the user wants to find empty after the next start. */
  forgottenTasks: string[]
}

/** The tasks and tabs that a window starts with. */
export type StartSession =
  /** What the last run left; none at the first start. */
  | { kind: 'saved'; session?: SavedSession }
  /** The window was there before the engine ended: everything goes on where it was. */
  | { kind: 'recovered'; session?: SavedSession }
  /** The saved session can't be read; its text was copied to this file. */
  | { kind: 'damaged'; backup?: string }
  /** Other windows are open: the tasks are theirs too. */
  | { kind: 'shared'; state?: TabState }

export const sessionMessages = {
  /** Copies the session file, as it was read, aside and answers where to. */
  backUpSession: fromWindow<void, string | undefined>(),
}

export interface SessionQuestions {
  /** Nothing while the window has no tasks of its own yet. */
  'read-session': { data: undefined; answer: WindowSession | undefined }
}
