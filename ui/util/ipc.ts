import type { WindowEndpoint } from '../../messages/endpoint.ts'
import type { LetterKeeper, ReservedPresses } from '../../messages/windows/keys.ts'
import type { StartRecord } from '../../messages/windows/start.ts'

declare global {
  /** Put here by the engine layer before the page's first script. */
  var corvellaWindow: {
    readonly endpoint: WindowEndpoint
    readonly start: StartRecord
    isPage(target: unknown): boolean
    /** To be told when the user pressed a key of the interface that has not come to the window itself, in ms since 1970. */
    noteUse(at: number): void
    /** Whether the user has turned to the interface since they pressed in a page at this time. */
    isOvertaken(pressedAt: number): boolean
    /** Whether a program's input has the keyboard for a moment: the focus tells nothing then, and must stay. */
    isKeyboardLent(): boolean
    /** Takes it from the page that has it, or is still to get it for what was done before. */
    keepKeyboard(): void
    watchReservedPresses(): ReservedPresses
    /** Keeps what the user types from the field that has the keyboard. The result is to be told of such keys. */
    keepLetters(keeper: LetterKeeper): (event: KeyboardEvent) => boolean
  }
}

export const ipc: WindowEndpoint = globalThis.corvellaWindow.endpoint
export const startRecord: StartRecord = globalThis.corvellaWindow.start

/** Makes a failed call look like the refusal that its handler would answer. */
export const refusal = (error: Error) => ({ ok: false as const, error: error.message })
