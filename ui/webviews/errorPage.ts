import { isErrorPage } from '../../ext/netErrors/errorPage.ts'
import type { NavigationHistory } from '../../messages/tabs/pages.ts'
import { urlParser } from '../util/urlParser.ts'

/** Addresses that were loaded over HTTP instead. The engine keeps the failed try as an entry before that page. */
export const failedUpgrades = new Set<string>()

function isFailedUpgrade(entries: NavigationHistory['entries'], index: number): boolean {
  const tried = entries[index]?.url ?? ''
  const next = entries.slice(index + 1, index + 3).find(({ url }) => !isErrorPage(url))
  return tried.startsWith('https:') && next !== undefined && failedUpgrades.has(urlParser.normalize(tried))
}

/**
 * How far "back" goes. An error page or reader view stands in place of the address before it: both are left together.
 * An error page is nothing to go back to, and neither is the failed try before it once the page is there, nor what a
 * page has added to hold the user.
 */
export function offsetBack({ activeIndex, entries }: NavigationHistory): number {
  const addressAt = (index: number) => entries[index]?.url ?? ''
  const shown = urlParser.getSourceURL(addressAt(activeIndex))
  let target = activeIndex - 1
  if (urlParser.isInternalURL(addressAt(activeIndex)) && addressAt(target) === shown) target--
  while (isErrorPage(addressAt(target)) || entries[target]?.isPassed) {
    const isErrorOfShown = isErrorPage(addressAt(target)) && addressAt(target - 1) === shown
    target -= isErrorOfShown ? 2 : 1
  }
  if (target < 0) return entries[activeIndex - 1]?.isPassed ? 0 : -1
  if (!isFailedUpgrade(entries, target)) return target - activeIndex
  return target === 0 ? 0 : target - 1 - activeIndex
}

/** How far "forward" goes. */
export function offsetForward({ activeIndex, entries }: NavigationHistory): number {
  let target = activeIndex + 1
  while (entries[target]?.isPassed) target++
  if (isFailedUpgrade(entries, target)) target += isErrorPage(entries[target + 1]!.url) ? 2 : 1
  return target - activeIndex
}
