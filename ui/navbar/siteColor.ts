import { BLACK, type Channels, contrast, textOn, WHITE } from '../../ext/contrast.ts'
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
/** With less, a text can hardly be read. */
const LEAST_CONTRAST = 3
/** With this contrast a text can also be muted, or stand on a tint of its own colour. */
const AMPLE_CONTRAST = 12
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

/** People like white on strong colours, and the network likes it on a light orange too, where it is hard to read. */
function chooseText(ground: Channels): ColorRecord['textColor'] {
  const [r = 0, g = 0, b = 0] = ground.map(channel => channel / 255)
  const isBlack = runNetwork({ r, g, b }).black > 0.5
  if (contrast(isBlack ? BLACK : WHITE, ground) < LEAST_CONTRAST) return textOn(ground)
  return isBlack ? 'black' : 'white'
}

/** A colour of a page as the frame wears it, with its text colour. */
export function toColorRecord(color: Color, surroundings: Surroundings): ColorRecord {
  const factor = brightnessAt(surroundings)
  const channels = [color.r, color.g, color.b].map(channel => Math.round(channel * factor))
  return {
    color: `rgb(${channels})`,
    textColor: chooseText(channels),
    isLowContrast: Math.min(...channels) > 235 || Math.max(...channels) < 15,
  }
}

/** Neither light nor dark: no text has contrast to spare on it. */
export function isMidtone({ r, g, b }: Color): boolean {
  const ground = [r, g, b]
  return Math.max(contrast(BLACK, ground), contrast(WHITE, ground)) < AMPLE_CONTRAST
}

/** From 0 to 255, as the eye weighs the channels. */
export const luminance = ({ r, g, b }: Color): number => 0.299 * r + 0.587 * g + 0.114 * b
