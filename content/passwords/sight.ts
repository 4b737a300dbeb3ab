/** What has only just come under the pointer gets clicks that were meant for what was there before. */
const SETTLES_IN = 300
/** The engine judges no more often. */
const PAUSE = 100
/** A page can shrink all that is in it, as wide as it likes. */
const NARROWEST = 10
/** Text that is shrunk further can't be read. */
const SMALLEST_SCALE = 0.6
/** The engine's measures are not exact to the pixel. */
const WHOLE = 0.95

/** What the engine adds to the types that we build with. */
type VisibilityOptions = IntersectionObserverInit & { trackVisibility: boolean; delay: number }
type VisibilityEntry = IntersectionObserverEntry & { isVisible: boolean }

export interface Sight {
  /** Whether the user can have seen what they click on now. */
  isClear(): boolean
  end(): void
}

/** Nothing for what the page has taken down from above its own effects, or made too small to see. */
function placeOf(popover: HTMLElement): string | undefined {
  const { x, y, width } = popover.getBoundingClientRect()
  return popover.matches(':popover-open') && width >= NARROWEST ? `${x} ${y}` : undefined
}

/**
 * Follows whether a popover lies in its place, whole and uncovered, for long enough to be clicked on knowingly. A page
 * may hide it, or move it under the pointer at the last moment.
 */
export function watchSight(popover: HTMLElement, onChange: (isClear: boolean) => void): Sight {
  let isVisible = false
  let place: string | undefined
  let settledAt = 0
  let wasClear: boolean | undefined

  function isClear(): boolean {
    const now = isVisible ? placeOf(popover) : undefined
    if (now !== place) settledAt = performance.now() + SETTLES_IN
    place = now
    const isClearNow = place !== undefined && performance.now() >= settledAt
    if (isClearNow !== wasClear) onChange(isClearNow)
    wasClear = isClearNow
    return isClearNow
  }

  const options: VisibilityOptions = { trackVisibility: true, delay: PAUSE }
  const observer = new IntersectionObserver(entries => {
    isVisible = (entries.at(-1) as VisibilityEntry).isVisible
    isClear()
  }, options)
  observer.observe(popover)
  const timer = setInterval(isClear, PAUSE)
  return {
    isClear,
    end() {
      observer.disconnect()
      clearInterval(timer)
    },
  }
}

/**
 * Gives a test for whether a row in a popover that is clear has been in sight as a whole for long enough to be read. A
 * click has to hit what it chooses, but a key can be pressed at a page's word.
 */
export function watchRows(rows: readonly HTMLElement[]): (row: HTMLElement) => boolean {
  const readAt = new Map<Element, number>()
  const observer = new IntersectionObserver(
    entries => {
      for (const { target, intersectionRatio } of entries) {
        if (intersectionRatio >= WHOLE) readAt.set(target, performance.now() + SETTLES_IN)
        else readAt.delete(target)
      }
    },
    { threshold: WHOLE },
  )
  for (const row of rows) observer.observe(row)
  return row => {
    // A frame that its page shrinks has fewer device pixels for each of its own. The top one has so by the user's zoom.
    const frameScale = corvellaPage.isTopFrame ? 1 : Math.min(devicePixelRatio, 1)
    const scale = row.currentCSSZoom * frameScale
    return scale >= SMALLEST_SCALE && performance.now() >= (readAt.get(row) ?? Number.POSITIVE_INFINITY)
  }
}
