/** Of a reserved press a document gets the modifiers, and the key only as it comes up. */
export interface ReservedPresses {
  /** To be told of every key, up or down. Gives at the end of such a press an event that knows the modifiers held with it. */
  endedBy(event: KeyboardEvent): KeyboardEvent | undefined
  /** The press that is about to end is known already. */
  forget(): void
}

export interface LetterKeeper {
  /** Remembers which element has the focus; the result gives it back. */
  rememberFocus(): () => unknown
  /** Gets what was written, or "\b" for a letter to take back. */
  onText(text: string): void
}
