import type { HistoryEntry, NavigationHistory } from '../../messages/tabs/pages.ts'
import { withoutFragment } from '../addresses.ts'
import { swallow } from '../debug.ts'
import type { PageEntry, PageMemory } from '../inPage/wire.ts'
import { namesReservedHost, toEngineAddress } from '../internalPages.ts'
import { evaluate } from '../protocol/evaluate.ts'
import type { Session } from '../protocol/session.ts'
import type { Guest } from './guest.ts'
import { goToEntry, navigate, transitionFrom } from './history.ts'
import { keepLeft, parsed } from './memory.ts'

/** An old entry costs up to a third of a second to put back. */
const MAX_RESTORED = 10
const RESTORE_LIMIT = 10_000

interface RestoredEntry extends HistoryEntry {
  /** As the page has left it. */
  left: PageEntry | undefined
  /** But for what follows the "#", its address is that of the entry before, whose page the engine would keep for it. */
  isRepeated: boolean
}

const CAN_STAND_IN = /^(view-source:)?https?:/

const escapeText = (text: string) => text.replace(/[&<>]/g, character => `&#${character.charCodeAt(0)};`)

/**
 * Has the entry's own address, whatever it was asked for by, and leaves there what the page has left. The engine finds the
 * place again by the page's body.
 */
function standIn({ url, title, left }: RestoredEntry): string {
  const { state, place = [0, 0] } = left ?? {}
  const script = `history.replaceState(${state ? parsed(state) : null}, '', ${JSON.stringify(toEngineAddress(url))})
    const [x, y] = ${JSON.stringify(place)}.map(each => each / devicePixelRatio)
    document.body.style = \`margin: 0; width: calc(100vw + \${x}px); height: calc(100vh + \${y}px)\`
    scrollTo(x, y)`
  return Buffer.from(
    `<!doctype html><html style="scrollbar-width: none"><link rel="icon" href="data:,">
      <title>${escapeText(title)}</title><body><script>${script.replaceAll('<', '\\u003c')}</script>`,
  ).toString('base64')
}

/** How each entry was left. Of those with the same address on another site, the nearest was left last. */
function readLeft({ activeIndex, entries }: NavigationHistory, memory: PageMemory | undefined) {
  const elsewhere = [...(memory?.elsewhere ?? [])]
  const left: (PageEntry | undefined)[] = []
  const distance = (index: number) => Math.abs(index - activeIndex)
  for (const index of [...entries.keys()].sort((a, b) => distance(a) - distance(b))) {
    const { url } = entries[index]!
    const own = memory?.entries[index - activeIndex]
    const last = elsewhere.findLastIndex(entry => entry.url === url)
    // The tab may have been on its way to another entry.
    if (own?.url === url) left[index] = own
    else if (last >= 0) [left[index]] = elsewhere.splice(last, 1)
  }
  return left
}

/** The engine tells of the end a moment after the load event. Heard late, it would pass for the end of the next load. */
function endOfNextLoad(session: Session): Promise<unknown> {
  const end = new Promise((resolve, reject) => {
    const stop = session.on('Page.loadEventFired', () => {
      stop()
      session.next('Page.frameStoppedLoading', RESTORE_LIMIT).then(resolve, reject)
    })
  })
  return Promise.all([session.next('Page.loadEventFired', RESTORE_LIMIT), end])
}

/** The entries around the active one that can be put back, and the place of the active one among them. */
function restorable(history: NavigationHistory, memory: PageMemory | undefined) {
  const { activeIndex, entries } = history
  const left = readLeft(history, memory)
  const kept = entries
    .map((entry, index) => ({
      ...entry,
      index,
      left: left[index],
      isRepeated: withoutFragment(entry.url) === withoutFragment(entries[index - 1]?.url ?? ''),
    }))
    .filter(({ url }) => !namesReservedHost(url))
    .filter(({ url, index }) => index === activeIndex || CAN_STAND_IN.test(toEngineAddress(url)))
  const active = kept.findIndex(({ index }) => index === activeIndex)
  if (active < 0) throw new Error('The history has no active entry')
  const start = Math.max(0, Math.min(active - Math.floor(MAX_RESTORED / 2), kept.length - MAX_RESTORED))
  return { activeIndex: active - start, entries: kept.slice(start, start + MAX_RESTORED) }
}

/**
 * Fills the history of a new guest. Each entry is visited once with an empty page of ours that has its title; no
 * server hears of it. After `beforeLoad` the active entry loads for real.
 */
export async function restoreHistory(
  guest: Guest,
  history: NavigationHistory,
  memory: PageMemory | undefined,
  beforeLoad: () => void,
): Promise<void> {
  const { session } = guest
  const { activeIndex, entries } = restorable(history, memory)
  const isLast = activeIndex === entries.length - 1
  const active = entries[activeIndex]!
  let body = ''
  const stopAnswering = session.on('Fetch.requestPaused', ({ requestId }) => {
    session.tell('Fetch.fulfillRequest', {
      requestId,
      responseCode: 200,
      responseHeaders: [
        { name: 'content-type', value: 'text/html; charset=utf-8' },
        { name: 'cache-control', value: 'no-store' },
      ],
      body,
    })
  })

  async function visit(entry: RestoredEntry, isFirst: boolean): Promise<void> {
    body = standIn(entry)
    const isLoaded = endOfNextLoad(session)
    isLoaded.catch(swallow)
    const address = toEngineAddress(entry.url)
    const url = entry.isRepeated ? `${withoutFragment(address)}?` : address
    const transitionType = transitionFrom(!isFirst)
    const { errorText } = await session.send('Page.navigate', { url, transitionType }, RESTORE_LIMIT)
    if (errorText) throw new Error(`${entry.url} could not be put back: ${errorText}`)
    await isLoaded
    if (!entry.left) return
    const key = await evaluate(session, { expression: 'navigation.currentEntry?.key' }, RESTORE_LIMIT)
    keepLeft(guest, { ...entry.left, key: String(key), isPutBack: true })
  }

  async function passAgain(): Promise<void> {
    const restored = (await session.send('Page.getNavigationHistory')).entries
    entries.forEach(({ isPassed }, index) => {
      const entry = restored[index]
      if (isPassed && entry) guest.passedEntries.add(entry.id)
    })
  }

  // The last entry needs no stand-in when it is the one to load.
  const visited = isLast && !active.isRepeated ? entries.slice(0, -1) : entries
  try {
    await session.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] })
    for (const [index, entry] of visited.entries()) {
      await visit(entry, index === 0)
      // Only the empty page that every guest starts on goes.
      if (index === 0) await session.send('Page.resetNavigationHistory')
    }
    if (entries.some(({ isPassed }) => isPassed)) await passAgain()
  } finally {
    stopAnswering()
    await session.send('Fetch.disable').catch(swallow)
  }
  beforeLoad()
  if (!isLast) goToEntry(guest, activeIndex - entries.length + 1).catch(swallow)
  else if (active.isRepeated) await guest.command('reload')
  else navigate(guest, active.url, visited.length > 0).catch(swallow)
}
