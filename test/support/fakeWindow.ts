import type { StartRecord } from '../../messages/windows/start.ts'
import { startRecord } from './startRecord.ts'

/** Lets a module of the window interface load in Node.js; nobody answers it. Call it before importing the module. */
export function fakeWindow(wanted: Partial<StartRecord> = {}): void {
  globalThis.corvellaWindow = {
    isPage: () => false,
    noteUse() {},
    isOvertaken: () => false,
    isKeyboardLent: () => false,
    keepKeyboard() {},
    watchReservedPresses: () => ({ endedBy: () => undefined, forget() {} }),
    keepLetters: () => () => false,
    endpoint: {
      send() {},
      invoke: async () => undefined as never,
      on: () => () => {},
      handle() {},
    },
    start: startRecord(wanted),
  }
}
