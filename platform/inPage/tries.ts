/** The page's scripts may do their part only after the load. */
const TRIES = [0, 250, 750, 1500]

/** Tries at once, and again until some time after the load. */
export function whileLoading(tryIt: (isLast: boolean) => void): void {
  const tryFor = (isLoaded: boolean) => {
    for (const delay of TRIES) setTimeout(tryIt, delay, isLoaded && delay === TRIES.at(-1))
  }
  const isLoaded = document.readyState === 'complete'
  tryFor(isLoaded)
  if (!isLoaded) addEventListener('load', () => tryFor(true), { once: true })
}
