import { withoutFragment } from '../addresses.ts'
import { swallow } from '../debug.ts'
import type { Engine } from '../engine/engine.ts'
import { type FramePlace, type PageEntry, type PageMemory, WORLD } from '../inPage/wire.ts'
import { listenForSent } from './connection.ts'
import type { FrameEvents, Frames } from './frames.ts'
import type { Guest } from './guest.ts'
import type { LivePage } from './livePage.ts'

/** A busy computer must not cost the user what they have typed. */
const LIMIT = 2000
/** An advertisement that hangs must not hold up a tab that moves to another window for longer. */
const FRAME_LIMIT = 1000
/** The engine keeps no more entries. */
const MAX_ENTRIES = 50

/** Of a page that may be gone by now. */
export type Memory = Promise<PageMemory | undefined>

/** What pages that are still loading get back once their fields are there, whatever they hold until then. */
const awaited = new WeakMap<LivePage, PageMemory>()

interface LeftEntry extends PageEntry {
  /** An empty page of ours is there, which knows nothing of the real one. */
  isPutBack?: boolean
}

/** How each page has left the entries of its history, by their keys. */
const leftEntries = new WeakMap<Guest, Map<string, LeftEntry>>()

/** The next document of the page knows only its own entry. */
export function followEntries(page: LivePage): void {
  const { guest, frames } = page
  leftEntries.set(guest, new Map())
  frames.on('message', (message, document) => {
    if (!document.isMainFrame) return
    const left = leftEntries.get(guest)
    if (message.type === 'leavesEntry') {
      const { type: _, ...entry } = message
      if (!left?.get(entry.key)?.isPutBack) keepLeft(guest, entry)
    }
    if (message.type !== 'comesBack') return
    const entry = left?.get(message.key)
    if (!entry) return
    entry.isPutBack = false
    const place = message.isReload ? undefined : entry.reading
    if (place && !awaited.has(page)) frames.send(document, { type: 'returnTo', place })
  })
}

/** A page can save by a timer a text that has come back, of which no key of the user's has told it. */
export function followSaving(engine: Engine, { guest, frames }: LivePage): void {
  frames.on('message', ({ type }, document) => {
    if (type !== 'hasWorkBack' || !document.isMainFrame) return
    const tell = (text: string) => frames.send(document, { type: 'hasSent', text })
    frames.onceLeft(document.frameId, listenForSent(engine, guest, tell))
  })
}

export function keepLeft(guest: Guest, entry: LeftEntry): void {
  const left = leftEntries.get(guest)
  left?.delete(entry.key)
  left?.set(entry.key, entry)
  if (left && left.size > MAX_ENTRIES) left.delete(left.keys().next().value!)
}

/** How far the frames in a page are scrolled. */
async function readFramePlaces(frames: Frames): Promise<FramePlace[]> {
  const inner = frames.all().filter(({ isMainFrame }) => !isMainFrame)
  const places = inner.map(async document => {
    const scroll = await frames.evaluate(document, '[scrollX, scrollY]', FRAME_LIMIT).catch(swallow)
    return { url: document.url, scroll: (scroll ?? [0, 0]) as FramePlace['scroll'] }
  })
  return (await Promise.all(places)).filter(({ scroll }) => scroll.some(Boolean))
}

function returnFrames(frames: Frames, places: readonly FramePlace[]): void {
  const missing = new Set(places)
  function onCommitted(...[document, , isConnected]: FrameEvents['committed']): void {
    if (document.isMainFrame) {
      frames.off('committed', onCommitted)
      return
    }
    const place = [...missing].find(({ url }) => url === document.url)
    if (!place) return
    missing.delete(place)
    const scroll = `scrollTo(...${JSON.stringify(place.scroll)})`
    const atLoad = `document.readyState === 'complete' ? ${scroll} : addEventListener('load', () => ${scroll}, { once: true })`
    isConnected.then(() => frames.evaluate(document, atLoad)).catch(swallow)
  }
  frames.on('committed', onCommitted)
}

const UNKNOWN: PageMemory = {
  origin: '',
  url: '',
  place: { scroll: [0, 0] },
  written: [],
  storage: {},
  entries: {},
}

/** What the page holds and a new load would lose. One that does not answer soon keeps its way back alone. */
export async function remember(page: LivePage, isMove = false): Memory {
  const { guest, frames } = page
  const { main } = frames
  const before = awaited.get(page)
  const answer = main && frames.ask(main, { type: 'remember', isMove }, LIMIT).catch(swallow)
  const [told, framePlaces] = await Promise.all([answer as Memory, readFramePlaces(frames)])
  const left = new Map(leftEntries.get(guest))
  if (!told) return before ?? (left.size > 0 ? { ...UNKNOWN, elsewhere: [...left.values()] } : undefined)
  for (const entry of Object.values(told.entries)) {
    Object.assign(entry, left.get(entry.key))
    left.delete(entry.key)
  }
  const now = { ...told, framePlaces, elsewhere: [...left.values()] }
  if (!before) return now
  // The user may write where the page is already there.
  if (now.url !== before.url) return before
  const isUnsaved = now.isUnsaved || before.isUnsaved
  return { ...now, isUnsaved, place: before.place, written: [...now.written, ...before.written] }
}

/** What stays true of a page's history, whatever the page holds by then. */
export const withoutTexts = async (memory: Memory | undefined): Memory => {
  const known = await memory
  return known && { ...known, written: [], storage: {} }
}

/** For the next run: what was written in the page, without what it has stored itself. */
export const textsOf = (memory: PageMemory | undefined): PageMemory | undefined =>
  memory?.written.length
    ? {
        ...UNKNOWN,
        url: memory.url,
        place: memory.place,
        written: memory.written,
        isUnsaved: memory.isUnsaved,
      }
    : undefined

/** What a page that is still loading is to get back, for an entry that lies so many steps from its own. */
export function awaitedFrom(page: LivePage, steps: number): PageMemory | undefined {
  const memory = awaited.get(page)
  const entries = Object.entries(memory?.entries ?? {})
  const seen = entries.map(([offset, entry]) => [Number(offset) - steps, entry])
  return memory && { ...memory, entries: Object.fromEntries(seen) }
}

/** For a page of which no more is known than how far the user has read it. */
export const scrolledTo = (url: string, y: number): PageMemory => ({
  ...UNKNOWN,
  url: withoutFragment(url),
  place: { scroll: [0, y] },
})

/** A value of a script that the page runs. */
export const parsed = (json: string) => `JSON.parse(${JSON.stringify(json)})`

/** Gives the next page that loads what the same page held before. Call it right before the load. */
export function recallAtLoad(page: LivePage, memory: PageMemory): void {
  const { frames } = page
  const { session } = page.guest
  awaited.set(page, memory)
  // What the pages of other sites have left is no business of this one's.
  const { elsewhere: _, framePlaces = [], ...own } = memory
  const { origin, url, storage, entries } = own
  const state = entries[0]?.state
  const putBack = state ? `history.replaceState(${parsed(state)}, '')` : ''
  // The page's first script may want it.
  const source = `if (window === top && location.origin === ${JSON.stringify(origin)}) {
    if (location.href.split('#')[0] === ${JSON.stringify(url)}) { ${putBack} }
    for (const [name, value] of Object.entries(${JSON.stringify(storage)})) sessionStorage.setItem(name, value)
  }`
  const added = session.send('Page.addScriptToEvaluateOnNewDocument', { worldName: WORLD, source })
  added.catch(swallow)

  // The page before may tell of its load only now, and a small page can have loaded before our line to it is laid.
  function onCommitted(...[document, , isConnected]: FrameEvents['committed']): void {
    if (!document.isMainFrame) return
    frames.off('committed', onCommitted)
    returnFrames(frames, framePlaces)
    const stop = session.on('Page.domContentEventFired', () => {
      stop()
      added.then(script => session.send('Page.removeScriptToEvaluateOnNewDocument', script)).catch(swallow)
      isConnected
        .then(() => frames.send(document, { type: 'recall', memory: own }), swallow)
        .finally(() => awaited.delete(page))
    })
  }
  frames.on('committed', onCommitted)
}
