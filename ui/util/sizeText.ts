const UNITS = ['B', 'KB', 'MB', 'GB', 'TB', 'PB'] as const

/** "0 B", "1.5 KB", "12 MB". */
export function sizeText(bytes: number, largest: (typeof UNITS)[number] = 'GB'): string {
  let unit = 0
  while (bytes / 1024 ** unit >= 1024 && UNITS[unit] !== largest) unit++
  const value = bytes / 1024 ** unit
  return `${value >= 10 ? Math.round(value) : Math.round(value * 10) / 10} ${UNITS[unit]}`
}

/** For a narrow place, or a figure that changes in place: never more than three digits before the point. */
export function shortSizeText(bytes: number, language = 'en'): string {
  let unit = 0
  while (bytes / 1024 ** unit > 900 && unit < UNITS.length - 1) unit++
  const format = { maximumFractionDigits: 1, useGrouping: false }
  return `${(bytes / 1024 ** unit).toLocaleString(language, format)} ${UNITS[unit]}`
}
