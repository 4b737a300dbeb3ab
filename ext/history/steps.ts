import { isErrorPage } from '../netErrors/errorPage.ts'
import { documentOfViewer } from '../viewers/addresses.ts'

interface Entry {
  url: string
  /** A page has added it by itself, to hold the user. */
  isPassed?: true
}

interface History {
  activeIndex: number
  entries: readonly Entry[]
}

/** The address that a page of ours stands for: of one that could not be had, or of a viewer's document. */
export const shownBy = (url: string): string | undefined =>
  isErrorPage(url) ? (new URL(url).searchParams.get('url') ?? '') : documentOfViewer(url)?.href

/** How far Back and Forward go in a tab's history. `isReplaced` tells of addresses for which others were loaded. */
export function historySteps(isReplaced: (url: string) => boolean = () => false) {
  /** The engine keeps a load that failed as an entry before the page that took its place. */
  function isFailedTry(entries: readonly Entry[], index: number): boolean {
    const tried = entries[index]?.url
    const next = entries.slice(index + 1, index + 3).find(({ url }) => !isErrorPage(url))
    return tried !== undefined && next !== undefined && isReplaced(tried)
  }

  return {
    /**
     * An error page or a viewer stands in place of the address before it: both are left together. An error page is
     * nothing to go back to, unless it is all that is left of its address, and neither is the failed try before it once
     * the page is there.
     */
    back({ activeIndex, entries }: History): number {
      const addressAt = (index: number) => entries[index]?.url ?? ''
      const standsFor = shownBy(addressAt(activeIndex))
      const shown = standsFor ?? addressAt(activeIndex)
      let target = activeIndex - 1
      if (standsFor !== undefined && addressAt(target) === shown) target--
      const isAllThatIsLeft = (index: number) =>
        ![shown, addressAt(index - 1)].includes(shownBy(addressAt(index)) ?? '')
      while ((isErrorPage(addressAt(target)) && !isAllThatIsLeft(target)) || entries[target]?.isPassed) {
        const isErrorOfShown = isErrorPage(addressAt(target)) && addressAt(target - 1) === shown
        target -= isErrorOfShown ? 2 : 1
      }
      if (target < 0) {
        const before = addressAt(activeIndex - 1)
        return isErrorPage(before) && shownBy(before) !== shown ? -1 : 0
      }
      if (!isFailedTry(entries, target)) return target - activeIndex
      return target === 0 ? 0 : target - 1 - activeIndex
    },

    /** An address whose page of ours follows would be loaded anew there, and cut off all that comes after it. */
    forward({ activeIndex, entries }: History): number {
      const addressAt = (index: number) => entries[index]?.url ?? ''
      const isReplacedByNext = (index: number) => {
        const [address, next] = [addressAt(index), addressAt(index + 1)]
        return shownBy(next) === address || (isErrorPage(address) && shownBy(address) === next)
      }
      let target = activeIndex + 1
      while (entries[target]?.isPassed) target++
      // The document of a viewer that was left: it would open the viewer again.
      if (documentOfViewer(addressAt(activeIndex))?.href === addressAt(target)) target++
      // That of an earlier try, when the page is there now.
      if (isErrorPage(addressAt(target)) && shownBy(addressAt(target)) === addressAt(activeIndex)) target++
      if (isFailedTry(entries, target)) target += isErrorPage(addressAt(target + 1)) ? 2 : 1
      while (entries[target] && isReplacedByNext(target)) target++
      return entries[target] ? target - activeIndex : 0
    },
  }
}
