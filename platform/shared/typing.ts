/** Who stops that long in the middle of a word has left it. */
const LEFT = 10_000
/** Within a sentence pauses are shorter. */
const SENTENCE_PAUSE = 700
/** What the engine tells of it, after each of its keys. */
export const COMPOSITION = ['compositionstart', 'compositionupdate', 'compositionend']

export interface Typing {
  /** The time since the user's last key, in ms. None while several keys make up a letter or a word. */
  quiet: number
  /** They write such letters, which nothing may come between. */
  composes: boolean
}

export class TypingWatch implements Typing {
  #lastKey = Number.NEGATIVE_INFINITY
  #isComposing = false
  #sentenceUntil = Number.NEGATIVE_INFINITY
  #caretSetAt = Number.NEGATIVE_INFINITY
  composes = false

  /** A document that goes in the middle of a word doesn't tell of its end: the next key can belong to no word, too. */
  noteKey(): void {
    this.#isComposing = false
    this.#lastKey = performance.now()
  }

  /** Keys for a page of an extension can't be handed on in their order: whoever writes there ends the sentence first. */
  noteKeyInExtension(): void {
    this.noteKey()
    this.#sentenceUntil = this.#lastKey + SENTENCE_PAUSE
  }

  noteCaret(): void {
    this.#caretSetAt = performance.now()
  }

  noteComposition(isOpen: boolean): void {
    this.#isComposing = isOpen
    this.composes = true
  }

  /** The time since the user has clicked into a text. */
  get sinceCaret(): number {
    return performance.now() - this.#caretSetAt
  }

  get quiet(): number {
    const now = performance.now()
    const time = now - this.#lastKey
    return (this.#isComposing && time < LEFT) || now < this.#sentenceUntil ? 0 : time
  }
}
