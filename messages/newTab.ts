import { fromWindow } from './define.ts'

/** The user's own picture behind the new tab page. */
export const newTabMessages = {
  /** Answers it as a data address; nothing when there is none. */
  readNewTabBackground: fromWindow<void, string | undefined>(),
  /** Lets the user choose a picture file; false when none was taken. */
  chooseNewTabBackground: fromWindow<void, boolean>(),
  removeNewTabBackground: fromWindow(),
}
