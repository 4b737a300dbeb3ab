import { setTimeout as sleep } from 'node:timers/promises'
import type { Protocol } from 'devtools-protocol'
import type { NavigationHistory } from '../../messages/tabs/pages.ts'
import { VIEW_SOURCE } from '../addresses.ts'
import {
  fromEngineAddress,
  type InternalPages,
  namesReservedHost,
  toEngineAddress,
} from '../internalPages.ts'
import { evaluate } from '../protocol/evaluate.ts'
import { type Guest, isFirstPage } from './guest.ts'

/** The engine answers when the server has; a slow one is not a fault of the page. */
const LOAD_LIMIT = 600_000
/** A busy computer takes seconds to start a page's process. */
const ACTIVE_LIMIT = 15_000
const ACTIVE_PAUSE = 50

/** The engine keeps a source view under the address of its page. */
function entryAddress({ url, userTypedURL }: Protocol.Page.NavigationEntry): string {
  const address = fromEngineAddress(url)
  return userTypedURL.startsWith(VIEW_SOURCE) ? VIEW_SOURCE + address : address
}

/** Between two pages there is a moment in which the engine has none to ask. */
async function whenActive<Result>(ask: () => Promise<Result>): Promise<Result> {
  for (const deadline = Date.now() + ACTIVE_LIMIT; ; ) {
    try {
      return await ask()
    } catch (error) {
      if (Date.now() > deadline || !String(error).includes('active page')) throw error
      await sleep(ACTIVE_PAUSE)
    }
  }
}

async function readEntries({ session, passedEntries }: Guest) {
  const history = await whenActive(() => session.send('Page.getNavigationHistory'))
  passedEntries.look(history.currentIndex, history.entries)
  return history
}

export async function readHistory(guest: Guest): Promise<NavigationHistory> {
  const { currentIndex, entries } = await readEntries(guest)
  const visited = entries.filter(({ url }) => !isFirstPage(url))
  return {
    activeIndex: currentIndex - (entries.length - visited.length),
    entries: visited.map(entry => ({
      url: entryAddress(entry),
      title: fromEngineAddress(entry.title),
      ...(guest.passedEntries.has(entry.id) && { isPassed: true }),
    })),
  }
}

/**
 * Loads an address as it stands. What becomes of the load is told by the page's events; only a load that the engine
 * did not even begin has none: the answer is false then.
 */
export async function navigate(guest: Guest, internalPages: InternalPages, url: string): Promise<boolean> {
  if (namesReservedHost(url)) return false
  const address = toEngineAddress(url)
  internalPages.allow(guest.targetId, address)
  const { loaderId, errorText } = await whenActive(() =>
    guest.session.send('Page.navigate', { url: address }, LOAD_LIMIT),
  )
  // A web address is never refused, but the next load can overtake it before it has begun.
  return loaderId !== undefined || errorText === undefined || /^https?:/.test(address)
}

/** The engine's own command for a load always adds an entry, and cuts off all that came after the active one. */
export async function replaceEntry(guest: Guest, internalPages: InternalPages, url: string): Promise<void> {
  const address = toEngineAddress(url)
  internalPages.allow(guest.targetId, address)
  await evaluate(guest.session, { expression: `location.replace(${JSON.stringify(address)})` }, ACTIVE_LIMIT)
}

/** Goes to another entry; nothing happens when there is none. */
export async function goToEntry(guest: Guest, internalPages: InternalPages, offset: number): Promise<void> {
  const { session, targetId } = guest
  const { currentIndex, entries } = await readEntries(guest)
  const entry = entries[currentIndex + offset]
  if (!entry || offset === 0 || isFirstPage(entry.url)) return
  internalPages.allow(targetId, entry.url)
  guest.passedEntries.onUserGoes(entry.id)
  await whenActive(() => session.send('Page.navigateToHistoryEntry', { entryId: entry.id }))
}
