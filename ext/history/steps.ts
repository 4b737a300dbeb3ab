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

/** Neighbouring entries that are one page to the user. */
interface Step {
  last: number
  /** The entry to go to: an error page only where nothing else is left, as its address is worth another try. */
  target: number
}

/** A private tab begins there, and any other in the window's own new tab page, to which there is no way back. */
const FIRST_PAGE = 'zuli://app/pages/newtab/index.html'

/** The address that a page of ours stands for: of one that could not be had, or of a viewer's document. */
export const shownBy = (url: string): string | undefined =>
  isErrorPage(url) ? (new URL(url).searchParams.get('url') ?? '') : documentOfViewer(url)?.href

/** The same for the engine layer, to which one that could not be had is worth another try. */
export function originalOf(pageURL: string): { url: string; isMissing: boolean } | undefined {
  const url = shownBy(pageURL)
  return url ? { url, isMissing: isErrorPage(pageURL) } : undefined
}

/** The address that the user knows a page by. */
export const addressFor = (pageURL: string): string => shownBy(pageURL) || pageURL

/** An error page or a viewer stands in place of the address before it, and the next try in place of an error page. */
const isSameStep = (before: string, url: string): boolean =>
  shownBy(url) === before || (isErrorPage(before) && shownBy(before) === addressFor(url))

function stepsOf(entries: readonly Entry[]): Step[] {
  const steps: Step[] = []
  for (const [index, { url }] of entries.entries()) {
    const step = steps.at(-1)
    if (!step || !isSameStep(entries[index - 1]!.url, url)) steps.push({ last: index, target: index })
    else {
      step.last = index
      if (!isErrorPage(url)) step.target = index
    }
  }
  return steps
}

function go({ activeIndex, entries }: History, isForward: boolean): number {
  const steps = stepsOf(entries)
  const active = steps.findIndex(({ last }) => last >= activeIndex)
  const isStop = ({ target }: Step) =>
    !entries[target]!.isPassed && (target > 0 || entries[0]!.url !== FIRST_PAGE)
  const stop = isForward ? steps.slice(active + 1).find(isStop) : steps.slice(0, active).findLast(isStop)
  return stop ? stop.target - activeIndex : 0
}

/** How far Back and Forward go in a tab's history. */
export const historySteps = {
  back: (history: History): number => go(history, false),
  forward: (history: History): number => go(history, true),
}
