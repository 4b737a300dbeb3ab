const two = (number: number) => String(number).padStart(2, '0')

/** The local day: "2026-03-09". */
export function day(time: number): string {
  const date = new Date(time)
  return `${date.getFullYear()}-${two(date.getMonth() + 1)}-${two(date.getDate())}`
}

/** The local time to the minute, of 24 hours: "14:05". */
export function minute(time: number): string {
  const date = new Date(time)
  return `${two(date.getHours())}:${two(date.getMinutes())}`
}

/** The local time to the second: "14:05:09". */
export const clock = (time: number): string => `${minute(time)}:${two(new Date(time).getSeconds())}`
