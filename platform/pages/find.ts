import type { FindEnd, FrameFind } from '../inPage/find.ts'
import type { FindResult } from './events.ts'
import type { FrameDocument, Frames } from './frames.ts'

const FIND = 'corvellaFind'
/** A frame that does not answer must not hold up the others. */
const FRAME_LIMIT = 3000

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

  constructor(frames: Frames, script: string) {
    this.#frames = frames
    this.#script = script
  }

  /** Searches anew; the same text with a direction goes on to the next match. */
  async find(text: string, isForward?: boolean): Promise<FindResult> {
    if (isForward !== undefined && text === this.#text) await this.#step(isForward ? 1 : -1)
    else await this.#search(text)
    const matches = this.#count
    return { matches, activeMatchOrdinal: matches && this.#active + 1 }
  }

  async end(action: FindEnd): Promise<void> {
    const found = this.#found
    this.#text = ''
    this.#found = []
    await Promise.all(found.map(({ document }) => this.#call(document, 'end', action)))
  }

  get #count(): number {
    return this.#found.reduce((sum, { count }) => sum + count, 0)
  }

  async #search(text: string): Promise<void> {
    this.#text = text
    const answers = await Promise.all(
      this.#frames
        .all()
        .map(async document => ({ document, answer: await this.#call(document, 'search', text) })),
    )
    this.#found = answers.flatMap(({ document, answer }) => (answer ? { document, count: answer.count } : []))
    const [first] = answers
    this.#active = first?.answer?.count ? first.answer.onScreen : 0
    await this.#show()
  }

  async #step(by: number): Promise<void> {
    const count = this.#count
    if (count === 0) return
    this.#active = (this.#active + by + count) % count
    await this.#show()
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
        FRAME_LIMIT,
      )) as ReturnType<FrameFind[Name]>
    } catch {
      return undefined
    }
  }
}
