/** Who stops that long in the middle of a word has left it. */
const LEFT = 10_000

export interface Typing {
  /** The time since the user's last key, in ms. None while several keys make up a letter or a word. */
  quiet: number
  /** They write such letters, which nothing may come between. */
  composes: boolean
}

export class TypingWatch implements Typing {
  #lastKey = Number.NEGATIVE_INFINITY
  #isComposing = false
  composes = false

  noteKey(): void {
    this.#lastKey = performance.now()
  }

  noteComposition(isOpen: boolean): void {
    this.#isComposing = isOpen
    this.composes = true
  }

  get quiet(): number {
    const time = performance.now() - this.#lastKey
    return this.#isComposing && time < LEFT ? 0 : time
  }
}
