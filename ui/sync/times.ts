const MINUTE = 60_000
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR

const rounded = (time: number, unit: number): number => Math.max(1, Math.round(time / unit))

/** When something will happen. */
export function timeUntil(time: number, now = Date.now()): string {
  const left = time - now
  if (left < MINUTE) return 'in a moment'
  if (left < HOUR) return `in ${rounded(left, MINUTE)} min`
  return `at ${new Date(time).toLocaleTimeString([], { hour: 'numeric', minute: '2-digit' })}`
}

/** How long ago something has happened; just now, where the clock of another computer is ahead. */
export function relativeTime(time: number | null, now = Date.now()): string {
  if (!time) return 'never'
  const age = now - time
  if (age < 45_000) return 'just now'
  if (age < HOUR) return `${rounded(age, MINUTE)} min ago`
  if (age < DAY) return `${rounded(age, HOUR)} h ago`
  if (age < 7 * DAY) return `${rounded(age, DAY)} d ago`
  return new Date(time).toLocaleDateString()
}

/** Of a number or a text; nothing when it is no time. */
export function timeOf(value: string | number | null): number | undefined {
  const time = new Date(value ?? Number.NaN).getTime()
  return Number.isNaN(time) ? undefined : time
}

/** Draws what tells relative times anew, until nobody sees it any more. */
export function keepCurrent(element: HTMLElement, draw: () => void): void {
  const timer = setInterval(() => {
    if (element.checkVisibility()) draw()
    else clearInterval(timer)
  }, 30_000)
}
