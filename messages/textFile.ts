import { fromWindow } from './define.ts'

export const textFileMessages = {
  /** Lets the user choose where a text is saved, beginning with this name; false after a cancel. */
  saveTextFile: fromWindow<{ name: string; text: string }, boolean>(),
}
