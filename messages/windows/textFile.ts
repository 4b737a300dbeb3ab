import { fromWindow } from '../define.ts'
import type { FileFilter } from './windows.ts'

export const textFileMessages = {
  /** Lets the user choose a file and answers its text; nothing after a cancel. */
  openTextFile: fromWindow<{ filters: FileFilter[] }, string | undefined>(),
  /** Lets the user choose where a text is saved, beginning with this name; false after a cancel. */
  saveTextFile: fromWindow<{ name: string; text: string }, boolean>(),
}
