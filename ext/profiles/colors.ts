import { textOn } from '../contrast.ts'

export interface ProfileColor {
  name: string
  value: string
}

/** What the profile menu offers. A profile may have any other colour too. */
export const COLORS: readonly ProfileColor[] = [
  { name: 'Neon Cyan', value: '#00e5ff' },
  { name: 'Matrix Green', value: '#00ff9c' },
  { name: 'Synth Magenta', value: '#ff2bd6' },
  { name: 'Electric Violet', value: '#8b5cf6' },
  { name: 'Plasma Orange', value: '#ff7a18' },
  { name: 'Laser Red', value: '#ff3b5c' },
  { name: 'Solar Yellow', value: '#ffd60a' },
  { name: 'Ice Blue', value: '#4cc9f0' },
  { name: 'Classic Blue', value: '#0b57d0' },
  { name: 'Graphite', value: '#6b7280' },
]

export const DEFAULT_COLOR = '#00e5ff'
export const GUEST_COLOR = '#6b7280'

export const isColor = (value: unknown): value is string =>
  typeof value === 'string' && /^#[0-9a-f]{6}$/i.test(value)

export const cleanColor = (value: unknown): string => (isColor(value) ? value.toLowerCase() : DEFAULT_COLOR)

/** The text colour that reads better on a colour. */
export function contrastFor(color: unknown): '#000' | '#fff' {
  const channels = cleanColor(color)
    .match(/\w\w/g)!
    .map(channel => Number.parseInt(channel, 16))
  return textOn(channels) === 'black' ? '#000' : '#fff'
}
