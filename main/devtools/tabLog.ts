import { redactText, redactUrl } from '../../ext/devtools/redact.ts'
import { shownBy } from '../../ext/history/steps.ts'
import { type NetworkEntry, type RequestType, RING, TYPES } from '../../messages/devtools.ts'
import type { ConsoleLine } from '../../messages/tabs/pageEvents.ts'
import { fromEngineAddress } from '../../platform/internalPages.ts'
import type { NetworkEvent } from '../../platform/pages/networkEvents.ts'

const MAX_CONSOLE_ERRORS = 50
const MAX_MESSAGE = 1000
/** A page can make addresses of megabytes, and 500 of them are kept. */
const MAX_ADDRESS = 8192

type Started = Extract<NetworkEvent, { kind: 'started' }>

interface OpenRequest {
  entry: NetworkEntry
  time: number | undefined
}

/** A local file or a page of the browser is named by the engine's address in what it says itself. */
export const publicText = (text: string): string =>
  redactText(text.replace(/https?:\/\/\S+/g, fromEngineAddress))

const publicUrl = (url: string) => redactUrl(url.slice(0, MAX_ADDRESS))
const entryType = (type: string): RequestType => TYPES.find(known => known === type) ?? 'other'

interface PageLoad {
  url: string
  /** The requests for the page itself, one for each hop. */
  requests: NetworkEntry[]
}

/** The requests and console errors of one tab, through all the pages that it has had. Nothing secret is kept. */
export class TabLog {
  /** Oldest first. */
  entries: NetworkEntry[] = []
  docId = 0
  since: number | null = null
  late = false
  skipped = 0
  consoleErrors: { message: string; source: string }[] = []
  /** The request that the page came from, however many have followed it. */
  currentDocument: { method: string } | undefined
  readonly #inflight = new Map<string, OpenRequest>()
  readonly #onChange: (entry?: NetworkEntry) => void
  #seq = 0
  #page: PageLoad = { url: '', requests: [] }
  /** It may become a download, and the page stay. */
  #nextPage: PageLoad | undefined
  #askedDocument: { id: string; method: string } | undefined

  /** `onChange` without an entry tells of a new page load. */
  constructor(onChange: (entry?: NetworkEntry) => void) {
    this.#onChange = onChange
  }

  get currentEntries(): NetworkEntry[] {
    return this.entries.filter(({ docId }) => docId === this.docId)
  }

  clear(): void {
    this.entries = []
    this.#inflight.clear()
    this.skipped = 0
  }

  hearConsole(lines: ConsoleLine[]): void {
    const errors = lines.filter(({ level }) => level === 'error').slice(-MAX_CONSOLE_ERRORS)
    const records = errors.map(({ message, source }) => ({
      message: publicText(message).slice(0, MAX_MESSAGE),
      source: source.replace(/^.+(?=:\d+$)/s, address => redactUrl(fromEngineAddress(address))),
    }))
    this.consoleErrors = [...this.consoleErrors, ...records].slice(-MAX_CONSOLE_ERRORS)
  }

  hear(event: NetworkEvent): void {
    if (event.kind === 'load') this.#beginLoad(event.url)
    else if (event.kind === 'committed') this.#commit(event.id)
    else if (event.kind === 'started') this.#start(event)
    else this.#change(event)
  }

  /** For requests whose end will never be told. */
  endOpenRequests(isEnded: (entry: NetworkEntry) => boolean = () => true): void {
    for (const [id, { entry }] of this.#inflight) if (isEnded(entry)) this.#change({ kind: 'ended', id })
  }

  #beginLoad(url: string): void {
    // To the user an error page or a viewer is still the load that it tells of.
    const shown = [this.#nextPage, this.#page].find(page => page?.url === shownBy(url))
    if (!shown) {
      this.#nextPage = { url, requests: [] }
      return
    }
    if (shown === this.#page) this.#nextPage = undefined
    shown.url = url
    this.endOpenRequests()
  }

  #commit(id: string): void {
    this.currentDocument = this.#askedDocument?.id === id ? this.#askedDocument : undefined
    if (this.#nextPage) {
      this.#page = this.#nextPage
      this.#nextPage = undefined
      this.docId++
      for (const request of this.#page.requests) request.docId = this.docId
      this.consoleErrors = []
      this.#onChange()
    }
    this.endOpenRequests(entry => entry.docId < this.docId)
  }

  #start({ id, url, method, type, documentUrl, isPage, time, date, redirect }: Started): void {
    const page = (isPage && this.#nextPage) || this.#page
    const hop = this.#inflight.get(id)
    if (hop && redirect) {
      Object.assign(hop.entry, redirect, { redirect: true })
      this.#change({ kind: 'ended', id, time })
    }
    if (isPage) {
      this.#askedDocument = { id, method }
      page.url = documentUrl ?? page.url
    }
    // The browser's own files, where its page stands in place of another.
    if (shownBy(page.url) !== undefined && url.startsWith('zuli:')) return
    if (/^(data|blob):/i.test(url)) {
      this.skipped++
      return
    }
    const entry: NetworkEntry = {
      id: ++this.#seq,
      docId: this.docId,
      docUrl: publicUrl(documentUrl ?? page.url),
      method,
      url: publicUrl(url),
      status: 0,
      statusText: '',
      type: entryType(type),
      mime: '',
      startTime: date,
      durationMs: null,
      encodedBytes: 0,
      fromCache: false,
      failed: false,
      errorText: '',
      blockedReason: '',
      mixed: /^(http|ws):/.test(url) && (documentUrl ?? page.url).startsWith('https:'),
    }
    if (isPage) page.requests.push(entry)
    this.#inflight.set(id, { entry, time })
    if (this.entries.push(entry) > RING) this.#forget(this.entries.shift())
    this.#onChange(entry)
  }

  /** Open requests are in the order of their start, so the oldest entry is the first of them if it is among them. */
  #forget(oldest: NetworkEntry | undefined): void {
    const [first] = this.#inflight
    if (first && first[1].entry === oldest) this.#inflight.delete(first[0])
  }

  #change(event: Exclude<NetworkEvent, { kind: 'load' | 'committed' | 'started' }>): void {
    const open = this.#inflight.get(event.id)
    if (!open) return
    const { entry, time } = open
    if (event.kind === 'cached') entry.fromCache = true
    if (event.kind === 'answered')
      Object.assign(entry, event.head, event.type && { type: entryType(event.type) })
    if (event.kind === 'failed')
      Object.assign(entry, {
        failed: true,
        errorText: redactText(event.errorText),
        blockedReason: event.blockedReason,
      })
    if (event.kind === 'ended') {
      const duration = event.time && time ? event.time - time : Date.now() - entry.startTime
      entry.durationMs = Math.max(0, Math.round(duration))
      entry.encodedBytes = event.bytes ?? 0
      this.#inflight.delete(event.id)
    }
    this.#onChange(entry)
  }
}
