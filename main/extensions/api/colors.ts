const DEFAULT_BADGE_COLOR = '#d93025'

const whole = (value: unknown) => (typeof value === 'number' ? Math.round(value) : 0)

/** Red, green, blue and alpha, each from 0 to 255. */
export function colorArray(color: unknown): number[] {
  if (Array.isArray(color)) return [...color.slice(0, 4).map(whole), ...(color.length < 4 ? [255] : [])]
  const digits = typeof color === 'string' && /^#?([\da-f]{3}|[\da-f]{6})$/i.exec(color)?.[1]
  if (!digits) return colorArray(DEFAULT_BADGE_COLOR)
  const bytes = digits.length === 3 ? [...digits].map(digit => digit + digit) : digits.match(/../g)!
  return [...bytes.map(byte => Number.parseInt(byte, 16)), 255]
}

export function cssColor(color: unknown): string {
  if (Array.isArray(color) && color.length >= 3) {
    const alpha = color.length > 3 ? (typeof color[3] === 'number' ? color[3] : 0) / 255 : 1
    return `rgba(${[...color.slice(0, 3).map(whole), alpha].join()})`
  }
  return typeof color === 'string' && color !== '' && color.length < 40 ? color : DEFAULT_BADGE_COLOR
}
