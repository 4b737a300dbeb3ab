import { runNetwork } from '../../ext/textColor/textColor.ts'
import type { ColorRecord } from '../../messages/tabState.ts'

export interface Color {
  r: number
  g: number
  b: number
}

/** Where and when a colour is looked at. */
export interface Surroundings {
  /** Hours since midnight, with a fraction. */
  hours: number
  isDark: boolean
  /** Colours dim at night. */
  dimsAtNight: boolean
}

const DARK_LIMIT = 0.6
/** Large pictures are read in steps, so that none takes longer than a small one. */
const SAMPLES_PER_PIXEL = 0.00032
/** Near colours count as one. */
const BUCKET = 5

function weigh(r: number, g: number, b: number): number {
  const sum = r + g + b
  if (r > 210 || g > 210 || b > 210) return 0.5 - 0.0001 * sum
  if (sum < 50) return 0.01
  return sum < 310 ? 0.35 : 1
}

/** The colour that a picture is remembered by; light and dark grounds count little. Nothing without pixels. */
export function dominantColor({
  data,
  width,
  height,
}: Pick<ImageData, 'data' | 'width' | 'height'>): Color | undefined {
  const step = 4 * Math.max(1, Math.round(SAMPLES_PER_PIXEL * width * height))
  const buckets = new Map<number, { color: Color; weight: number }>()
  const round = (channel: number) => Math.round(channel / BUCKET) * BUCKET
  for (let index = 0; index < data.length; index += step) {
    const [r, g, b] = [data[index]!, data[index + 1]!, data[index + 2]!]
    const color = { r: round(r), g: round(g), b: round(b) }
    const key = (color.r << 16) | (color.g << 8) | color.b
    const bucket = buckets.get(key)
    if (bucket) bucket.weight += weigh(r, g, b)
    else buckets.set(key, { color, weight: weigh(r, g, b) })
  }
  for (const ground of [0x000000, 0xffffff]) {
    const bucket = buckets.get(ground)
    if (bucket) bucket.weight *= 0.05
  }

  let heaviest: { color: Color; weight: number } | undefined
  for (const bucket of buckets.values()) {
    if (!heaviest || bucket.weight > heaviest.weight) heaviest = bucket
  }
  return heaviest?.color
}

/** How much of its brightness a colour keeps. */
function brightnessAt({ hours, isDark, dimsAtNight }: Surroundings): number {
  let factor = 1
  if (dimsAtNight && hours > 20) factor = 1.01 / (1 + 0.9 * Math.exp(1.5 * (hours - 22.75)))
  if (dimsAtNight && hours < 6.5) factor = 1.04 / (1 + 0.9 * Math.exp(-2 * (hours - 5)))
  return isDark ? Math.min(factor, DARK_LIMIT) : factor
}

/** A colour of a page as the frame wears it, with its text colour. */
export function toColorRecord(color: Color, surroundings: Surroundings): ColorRecord {
  const factor = brightnessAt(surroundings)
  const [r, g, b] = [color.r, color.g, color.b].map(channel => Math.round(channel * factor)) as [
    number,
    number,
    number,
  ]
  const { black } = runNetwork({ r: r / 255, g: g / 255, b: b / 255 })
  return {
    color: `rgb(${r},${g},${b})`,
    textColor: black > 0.5 ? 'black' : 'white',
    isLowContrast: Math.min(r, g, b) > 235 || Math.max(r, g, b) < 15,
  }
}

/** From 0 to 255, as the eye weighs the channels. */
export const luminance = ({ r, g, b }: Color): number => 0.299 * r + 0.587 * g + 0.114 * b
