import type { FindEnd, FrameFind } from '../inPage/find/index.ts'
import type { FindResult } from './events.ts'
import type { FrameDocument, Frames } from './frames.ts'

const FIND = 'corvellaFind'
/** A frame that does not answer must not hold up the others. */
const FRAME_LIMIT = 3000
/** A long page on a busy computer must not count as one without a match. */
const PAGE_LIMIT = 20_000

interface Found {
  document: FrameDocument
  count: number
}

/** A search through all frames of a page, one match of which is the active one. */
export class PageFind {
  readonly #frames: Frames
  readonly #script: string
  #text = ''
  #found: Found[] = []
  /** Counted through all frames. */
  #active = 0
  #last: Promise<unknown> = Promise.resolve()
  /** How many texts were asked for. */
  #texts = 0

  constructor(frames: Frames, script: string) {
    this.#frames = frames
    this.#script = script
  }

  /**
   * The same text with a direction goes on to the next match. The page may have changed: it is searched each time.
   * Gives nothing when the user has typed on by the time it is the text's turn.
   */
  find(text: string, isForward?: boolean): Promise<FindResult | undefined> {
    if (isForward === undefined) this.#texts++
    const number = this.#texts
    return this.#inTurn(async () => {
      if (number < this.#texts) return undefined
      const isStep = isForward !== undefined && text === this.#text
      const { kept, onScreen } = await this.#search(text)
      const matches = this.#found.reduce((sum, { count }) => sum + count, 0)
      const next = isStep ? (kept ?? this.#active) + (isForward ? 1 : -1) : (kept ?? onScreen)
      this.#active = matches && (next + matches) % matches
      await this.#show()
      return { matches, activeMatchOrdinal: matches && this.#active + 1 }
    })
  }

  end(action: FindEnd): Promise<void> {
    return this.#inTurn(async () => {
      const found = this.#found
      this.#text = ''
      this.#found = []
      await Promise.all(found.map(({ document }) => this.#call(document, 'end', action)))
    })
  }

  /** A step starts from where the one before it has arrived. */
  #inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
    const done = this.#last.then(work)
    this.#last = done
    return done
  }

  /** Gives the number that the active match has now, if it is still there, and that of the first on the screen. */
  async #search(text: string): Promise<{ kept?: number; onScreen: number }> {
    this.#text = text
    const documents = this.#frames.all()
    const answers = await Promise.all(documents.map(document => this.#call(document, 'search', text)))
    let before = 0
    let kept: number | undefined
    this.#found = []
    for (const [index, answer] of answers.entries()) {
      if (!answer) continue
      if (answer.active !== undefined) kept = before + answer.active
      before += answer.count
      this.#found.push({ document: documents[index]!, count: answer.count })
    }
    return { kept, onScreen: answers[0]?.onScreen ?? 0 }
  }

  async #show(): Promise<void> {
    let before = 0
    const calls = this.#found.map(({ document, count }) => {
      const index = this.#active - before
      before += count
      return this.#call(document, 'activate', index >= 0 && index < count ? index : undefined)
    })
    await Promise.all(calls)
  }

  async #call<Name extends keyof FrameFind>(
    document: FrameDocument,
    name: Name,
    ...args: Parameters<FrameFind[Name]>
  ): Promise<ReturnType<FrameFind[Name]> | undefined> {
    const call = `${FIND}.${name}(${args.map(arg => JSON.stringify(arg)).join()})`
    const load = `globalThis.${FIND} || (() => { ${this.#script} })()`
    try {
      return (await this.#frames.evaluate(
        document,
        name === 'search' ? `${load}; ${call}` : call,
        document.isMainFrame ? PAGE_LIMIT : FRAME_LIMIT,
      )) as ReturnType<FrameFind[Name]>
    } catch {
      return undefined
    }
  }
}
