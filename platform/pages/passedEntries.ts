import type { Protocol } from 'devtools-protocol'
import { fromEngineAddress } from '../internalPages.ts'

type EngineEntry = Pick<Protocol.Page.NavigationEntry, 'id' | 'url' | 'transitionType'>

interface KnownDocument {
  /** Since it came, or since the user last went through the history. */
  hasUserActed: boolean
  /** Where no script of ours hears the page, every click would pass for the page's own doing. */
  reportsEntries: boolean
}

interface KnownEntry {
  document: KnownDocument
  isPassed: boolean
}

const newDocument = (): KnownDocument => ({ hasUserActed: false, reportsEntries: false })

/** The engine keeps no more entries. */
const MAX_ADDRESSES = 50

/** An address that the user typed is neither; the entry of a frame within the page looks like the one before. */
const isAddedByPage = ({ url, transitionType }: EngineEntry, previous: EngineEntry) =>
  transitionType === 'link' || transitionType === 'form_submit' || url === previous.url

/**
 * The entries that Back and Forward pass. A page could hold the user by adding one entry after the other, so the
 * engine's own buttons pass those of a page that has added another without the user's having done anything in it.
 * The engine does not tell which they are. Where we have missed something, none is passed.
 */
export class PassedEntries {
  #known = new Map<number, KnownEntry>()
  #shown = newDocument()
  /** Whose address was which since the last look at the history. */
  #addresses = new Map<string, KnownDocument>()
  #activeId: number | undefined

  has(id: number): boolean {
    return this.#known.get(id)?.isPassed ?? false
  }

  /** Of a history that was put back. */
  add(id: number): void {
    this.#known.set(id, { document: newDocument(), isPassed: true })
  }

  onDocument(url: string): void {
    this.#shown = newDocument()
    this.onAddress(url)
  }

  onAddress(url: string): void {
    this.#addresses.delete(url)
    this.#addresses.set(url, this.#shown)
    if (this.#addresses.size > MAX_ADDRESSES) this.#addresses.delete(this.#addresses.keys().next().value!)
  }

  onPageAdds(): void {
    this.#shown.reportsEntries = true
  }

  /** Answers whether fewer entries are passed now. */
  onUserActs(): boolean {
    this.#shown.hasUserActed = true
    const hasPassed = [...this.#known.values()].some(
      ({ document, isPassed }) => isPassed && document === this.#shown,
    )
    this.#mark(this.#shown, false)
    return hasPassed
  }

  /** One click must not allow the page to answer every step back with a new entry. */
  onUserGoes(id: number): void {
    this.#shown.hasUserActed = false
    // The page can add its entry before we look.
    this.#activeId = id
  }

  /** Takes note of a history as the engine has told it. */
  look(activeIndex: number, entries: readonly EngineEntry[]): void {
    const active = entries[activeIndex]
    const document = active && this.#documentOf(active)
    // The engine can be ahead of what it has told us of the documents.
    if (!document) return
    const before = entries.findIndex(({ id }) => id === this.#activeId)
    if (before >= 0) {
      for (let index = before + 1; index <= activeIndex; index++) {
        if (!this.#known.has(entries[index]!.id)) this.#onAdded(entries[index]!, entries[index - 1]!)
      }
    }
    this.#join(active.id, document)
    this.#activeId = active.id
    this.#known = new Map(
      entries.flatMap(({ id }) => {
        const entry = this.#known.get(id)
        return entry ? [[id, entry]] : []
      }),
    )
    this.#addresses = new Map([...this.#addresses].filter(([, document]) => document === this.#shown))
  }

  #documentOf({ url }: EngineEntry): KnownDocument | undefined {
    return this.#addresses.get(fromEngineAddress(url))
  }

  #mark(document: KnownDocument, isPassed: boolean): void {
    for (const entry of this.#known.values()) if (entry.document === document) entry.isPassed = isPassed
  }

  #onAdded(entry: EngineEntry, previous: EngineEntry): void {
    const adder = this.#known.get(previous.id)?.document
    if (adder?.reportsEntries && !adder.hasUserActed && isAddedByPage(entry, previous))
      this.#mark(adder, true)
    const document = this.#documentOf(entry)
    if (document) this.#known.set(entry.id, { document, isPassed: false })
  }

  /** A page that is loaded anew, or come back to, is another document with the same entries. */
  #join(id: number, document: KnownDocument): void {
    const before = this.#known.get(id)?.document
    if (!before) this.#known.set(id, { document, isPassed: false })
    for (const entry of this.#known.values()) if (entry.document === before) entry.document = document
  }
}
