/**
 * Runs the function at once, then at most once per threshold: the last call of a burst runs a full threshold after
 * it was made.
 */
export function throttle<Args extends unknown[]>(
  run: (...args: Args) => void,
  threshold = 250,
): (...args: Args) => void {
  const wait = threshold || 250
  let last: number | undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  return (...args) => {
    const now = Date.now()
    if (last !== undefined && now < last + wait) {
      clearTimeout(timer)
      timer = setTimeout(() => {
        last = now
        run(...args)
      }, wait)
    } else {
      last = now
      run(...args)
    }
  }
}

/** Runs the function once, a delay after the last call of a burst. */
export function debounce<Args extends unknown[]>(
  run: (...args: Args) => void,
  delay: number,
): (...args: Args) => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  return (...args) => {
    clearTimeout(timer)
    timer = setTimeout(() => run(...args), delay)
  }
}
