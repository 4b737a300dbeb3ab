import { setTimeout as sleep } from 'node:timers/promises'
import type { Protocol } from 'devtools-protocol'
import type { HistoryEntry, NavigationHistory } from '../../messages/tabs/pages.ts'
import { VIEW_SOURCE } from '../addresses.ts'
import { fromEngineAddress, namesReservedHost, toEngineAddress } from '../internalPages.ts'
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

/** A history once its page has gone on to an address. */
export const withNext = ({ activeIndex, entries }: NavigationHistory, url: string): NavigationHistory => ({
  activeIndex: activeIndex + 1,
  entries: [...entries.slice(0, activeIndex + 1), { url, title: '' }],
})

/** The entry of the document with this address. The active one can be another, to which the page is only on the way. */
export function entryOf(url: string, { activeIndex, entries }: NavigationHistory): HistoryEntry | undefined {
  const active = entries[activeIndex]
  return active?.url === url || active?.url === VIEW_SOURCE + url ? active : undefined
}

/**
 * As a typed address, which is the default, the next one would have the engine forget what was written in the page before,
 * and how far it was read. Without a page, it would begin in the process of another page of its site, which may hang.
 */
export const transitionFrom = (hasPage: boolean): Protocol.Page.TransitionType | undefined =>
  hasPage ? 'auto_toplevel' : undefined

/**
 * Loads an address as it stands. What becomes of the load is told by the page's events; only a load that the engine
 * did not even begin has none: the answer is false then.
 */
export async function navigate(guest: Guest, url: string, hasPage = false): Promise<boolean> {
  if (namesReservedHost(url)) return false
  const address = toEngineAddress(url)
  guest.allow(address)
  const transitionType = transitionFrom(hasPage)
  const { loaderId, errorText } = await whenActive(() =>
    guest.session.send('Page.navigate', { url: address, transitionType }, LOAD_LIMIT),
  )
  // A web address is never refused, but the next load can overtake it before it has begun.
  return loaderId !== undefined || errorText === undefined || /^https?:/.test(address)
}

/** Only what is asked for by a request can be led on, and only to where a server could send it. */
export const isRequested = (engineAddress: string) => /^https?:/.test(engineAddress)

/**
 * Comes before each load of an entry that is there already, and has it end at another address if one is given. False
 * when the engine can't.
 */
export function leadOn(guest: Guest, url: string | undefined): boolean {
  const address = url === undefined || namesReservedHost(url) ? '' : toEngineAddress(url)
  const isLedOn = isRequested(address)
  if (isLedOn) guest.allow(address)
  guest.detour.set(isLedOn ? address : undefined)
  return isLedOn
}

/**
 * Loads an address in place of the active entry; false when the engine can't. Its own command for a load always adds an
 * entry, and cuts off all that came after the active one.
 */
export async function replaceEntry(guest: Guest, url: string, isOnTheWay: boolean): Promise<boolean> {
  const { currentIndex, entries } = await readEntries(guest)
  const entry = entries[currentIndex]
  if (!entry || !isRequested(entry.url) || !leadOn(guest, url)) return false
  // On the way to the entry, a reload would be one of the page before, and the engine drops a second load of the same.
  if (isOnTheWay) {
    await guest.session.send('Page.stopLoading')
    await whenActive(() => guest.session.send('Page.navigateToHistoryEntry', { entryId: entry.id }))
  }
  if (guest.detour.isAhead) await guest.command('reload')
  return true
}

/**
 * Loads an address after a load that has failed, whose empty document does it; with "replace" in its place. A reload would
 * show the new page as source text where that was asked for, and can't bring one in place of what no request has brought.
 * After the engine's own command for a load, the fields of the page before would come back empty. Without a gesture, too,
 * an "assign" would take the place of the failed load.
 */
export async function loadFromWithin(guest: Guest, url: string, how: 'assign' | 'replace'): Promise<void> {
  const address = toEngineAddress(url)
  guest.allow(address)
  await evaluate(
    guest.session,
    { expression: `location.${how}(${JSON.stringify(address)})`, userGesture: true },
    ACTIVE_LIMIT,
  )
}

/** Goes to another entry; nothing happens when there is none. */
export async function goToEntry(guest: Guest, offset: number): Promise<void> {
  const { session } = guest
  const { currentIndex, entries } = await readEntries(guest)
  const entry = entries[currentIndex + offset]
  if (!entry || offset === 0 || isFirstPage(entry.url)) return
  guest.detour.set(undefined)
  guest.allow(entry.url)
  guest.passedEntries.onUserGoes(entry.id)
  await whenActive(() => session.send('Page.navigateToHistoryEntry', { entryId: entry.id }))
}
