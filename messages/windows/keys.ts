/** Of a reserved press a document gets the modifiers, and the key only as it comes up. */
export interface ReservedPresses {
  /** To be told of every key, up or down. Gives at the end of such a press an event that knows the modifiers held with it. */
  endedBy(event: KeyboardEvent): KeyboardEvent | undefined
  /** The press that is about to end is known already. */
  forget(): void
}

/** These stand among the letters for keys that write none. */
export const ERASE = '\b'
export const SELECT_ALL = '\x01'
export const PASTE = '\x16'
/** Opens the address that the letters before it make. */
export const ENTER = '\r'

/** What a document does for them. The engine lets no script paste. */
export const EDIT_COMMANDS: Readonly<Record<string, string>> = {
  [ERASE]: 'delete',
  [SELECT_ALL]: 'selectAll',
  [PASTE]: 'paste',
}

export interface LetterKeeper {
  /** Remembers which element has the focus; the result gives it back. */
  rememberFocus(): () => unknown
  /** Gets what was written, or one of these signs. */
  onText(text: string): void
}
