import { withoutFragment } from '../addresses.ts'
import { swallow } from '../debug.ts'
import { type PageMemory, WORLD } from '../inPage/wire.ts'
import type { FrameEvents } from './frames.ts'
import type { Guest } from './guest.ts'
import type { LivePage } from './livePage.ts'

/** A busy computer must not cost the user what they have typed. */
const LIMIT = 2000
/** The engine keeps no more entries. */
const MAX_STATES = 50

/** Of a page that may be gone by now. */
export type Memory = Promise<PageMemory | undefined>

/** What pages that are still loading get back once their fields are there, whatever they hold until then. */
const awaited = new WeakMap<LivePage, PageMemory>()

/** What each page has noted for itself in its history, by the keys of the entries. */
const states = new WeakMap<Guest, Map<string, string | undefined>>()

/** The next document of the page knows only the note of its own entry. */
export function keepStates({ guest, frames }: LivePage): void {
  const kept = new Map<string, string | undefined>()
  states.set(guest, kept)
  frames.on('message', (message, { isMainFrame }) => {
    if (message.type !== 'entryState' || !isMainFrame) return
    kept.delete(message.key)
    kept.set(message.key, message.json)
    if (kept.size > MAX_STATES) kept.delete(kept.keys().next().value!)
  })
}

/** What the page holds and a new load would lose; nothing when it does not answer soon. */
export async function remember(page: LivePage, isMove = false): Memory {
  const { guest, frames } = page
  const { main } = frames
  const before = awaited.get(page)
  const answer = main && frames.ask(main, { type: 'remember', isMove }, LIMIT).catch(swallow)
  const now = (await answer) as PageMemory | undefined
  for (const entry of Object.values(now?.entries ?? {})) entry.state = states.get(guest)?.get(entry.key)
  if (!before || !now) return before ?? now
  // The user may write where the page is already there.
  if (now.url !== before.url) return before
  return { ...now, scroll: before.scroll, written: [...now.written, ...before.written] }
}

/** For a page of which no more is known than how far the user has read it. */
export const scrolledTo = (url: string, y: number): PageMemory => ({
  origin: '',
  url: withoutFragment(url),
  scroll: [0, y],
  written: [],
  storage: {},
  entries: {},
})

/** A value of a script that the page runs. */
export const parsed = (json: string) => `JSON.parse(${JSON.stringify(json)})`

/** Gives the next page that loads what the same page held before. Call it right before the load. */
export function recallAtLoad(page: LivePage, memory: PageMemory): void {
  const { frames } = page
  const { session } = page.guest
  awaited.set(page, memory)
  const { origin, url, storage, entries } = memory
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
    const stop = session.on('Page.domContentEventFired', () => {
      stop()
      added.then(script => session.send('Page.removeScriptToEvaluateOnNewDocument', script)).catch(swallow)
      isConnected
        .then(() => frames.send(document, { type: 'recall', memory }), swallow)
        .finally(() => awaited.delete(page))
    })
  }
  frames.on('committed', onCommitted)
}
