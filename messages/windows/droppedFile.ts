import { fromWindow } from '../define.ts'

/** An interface page keeps a file that was dropped on it under this global name until it knows its address. */
export const DROPPED_FILE = 'corvellaDroppedFile'

export const droppedFileMessages = {
  /** Answers the dropped file's address; fails when the window holds no file of this computer. */
  getDroppedFileURL: fromWindow<void, string>(),
}
