import type { FindOptions } from '../../messages/tabs/pages.ts'
import type { FindEnd, FrameFind, FrameMatches } from '../inPage/find/index.ts'
import type { FindResult } from './events.ts'
import type { FrameDocument, Frames, ScriptedDocument } from './frames.ts'

const FIND = 'corvellaFind'
/** A frame that does not answer must not hold up the others. */
const FRAME_LIMIT = 3000
/** A long page on a busy computer must not count as one without a match. */
const PAGE_LIMIT = 20_000

interface Found extends FrameMatches {
  document: ScriptedDocument
}

/** Matches of a document that stand on the page one after the other, with no frame between them. */
interface Stretch {
  found: Found
  first: number
  count: number
  /** The frame is, or one around it. */
  isAboveScreen: boolean
}

/** What was found in a document and in the frames within it, as it stands on the page. */
function inOrder(found: Found, all: readonly Found[], isAboveScreen = false): Stretch[] {
  const stretches: Stretch[] = []
  let first = 0
  const goTo = (end: number) => {
    stretches.push({ found, first, count: end - first, isAboveScreen })
    first = end
  }
  const inside = all.filter(({ document }) => document.parentId === found.document.frameId)
  for (const place of found.frames) {
    const index = inside.findIndex(({ number }) => number === place.number)
    if (index < 0) continue
    goTo(place.before)
    stretches.push(...inOrder(inside.splice(index, 1)[0]!, all, isAboveScreen || place.isAboveScreen))
  }
  goTo(found.count)
  // Those behind a modal dialog, for instance.
  return [...stretches, ...inside.flatMap(frame => inOrder(frame, all, isAboveScreen))]
}

/** A search through all frames of a page, one match of which is the active one. */
export class PageFind {
  readonly #frames: Frames
  readonly #script: string
  readonly #coverDocuments: () => Promise<ScriptedDocument[]>
  #text = ''
  #found: Found[] = []
  #stretches: Stretch[] = []
  #last: Promise<unknown> = Promise.resolve()
  /** How many texts were asked for. */
  #texts = 0

  constructor(frames: Frames, script: string, coverDocuments: () => Promise<ScriptedDocument[]>) {
    this.#frames = frames
    this.#script = script
    this.#coverDocuments = coverDocuments
  }

  /**
   * With a direction the same text goes on from the active match. The page may have changed: it is searched each time.
   * Gives nothing when the user has typed on by the time it is the text's turn.
   */
  find(text: string, options?: FindOptions): Promise<FindResult | undefined> {
    const isText = !options || options.marksOnly === true
    if (isText) this.#texts++
    const number = this.#texts
    return this.#inTurn(async () => {
      if (number < this.#texts) return undefined
      await this.#search(text, this.#text === '')
      const matches = this.#found.reduce((sum, { count }) => sum + count, 0)
      // Where none is active, the first on the screen is the next one.
      const from = this.#numberOf(({ found }) => found.active) ?? this.#firstOnScreen() - 0.5
      const step = isText ? 0 : options.forward === false ? -1 : 1
      const next = step > 0 ? Math.floor(from) + 1 : Math.ceil(from) + step
      const active = matches && (next + matches) % matches
      if (!options?.marksOnly) await this.#show(active)
      return { matches, activeMatchOrdinal: matches && active + 1 }
    })
  }

  /** Gives the frame in which that leaves the user. */
  end(action: FindEnd): Promise<FrameDocument | undefined> {
    return this.#inTurn(async () => {
      const found = this.#found
      this.#text = ''
      this.#found = []
      this.#stretches = []
      const isLeft = await Promise.all(found.map(({ document }) => this.#call(document, 'end', action)))
      const left = found[isLeft.indexOf(true)]
      return left && this.#frames.byId(left.document.frameId)
    })
  }

  async takeFocus(document: FrameDocument): Promise<void> {
    await this.#call(document, 'takeFocus')
  }

  /** A step starts from where the one before it has arrived. */
  #inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
    const done = this.#last.then(work)
    this.#last = done
    return done
  }

  async #search(text: string, isNew: boolean): Promise<void> {
    this.#text = text
    const documents = [...this.#frames.all(), ...(await this.#coverDocuments())]
    const answers = await Promise.all(documents.map(document => this.#call(document, 'search', text, isNew)))
    const all = documents.flatMap((document, index) => {
      const answer = answers[index]
      return answer ? [{ ...answer, document }] : []
    })
    const isOutermost = ({ document }: Found) =>
      !all.some(holder => holder.document.frameId === document.parentId)
    this.#found = all
    this.#stretches = all.filter(isOutermost).flatMap(found => inOrder(found, all))
  }

  /** Gives the number on the page of a match that is known by its number in its document. */
  #numberOf(inDocument: (stretch: Stretch) => number | undefined): number | undefined {
    let before = 0
    for (const stretch of this.#stretches) {
      const index = (inDocument(stretch) ?? -1) - stretch.first
      // A place before the first match is in it too.
      if (index > -1 && index < stretch.count) return before + index
      before += stretch.count
    }
    return undefined
  }

  #firstOnScreen(): number {
    return this.#numberOf(({ found, isAboveScreen }) => (isAboveScreen ? undefined : found.onScreen)) ?? 0
  }

  async #show(active: number): Promise<void> {
    let end = 0
    const shown = this.#stretches.find(({ count }) => {
      end += count
      return active < end
    })
    const index = shown && shown.first + shown.count - (end - active)
    await Promise.all(
      this.#found.map(found =>
        this.#call(found.document, 'activate', found === shown?.found ? index : undefined),
      ),
    )
  }

  async #call<Name extends keyof FrameFind>(
    document: ScriptedDocument,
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
