/** Red, green and blue, each from 0 to 255. */
export type Channels = readonly number[]

export const BLACK: Channels = [0, 0, 0]
export const WHITE: Channels = [255, 255, 255]

function luminance(channels: Channels): number {
  const [red = 0, green = 0, blue = 0] = channels
    .map(channel => channel / 255)
    .map(share => (share <= 0.03928 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4))
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue
}

/** From 1 to 21, as WCAG 2 measures it. Small text needs 4.5, and icons 3. */
export function contrast(one: Channels, other: Channels): number {
  const [dark, light] = [one, other].map(luminance).sort((a, b) => a - b) as [number, number]
  return (light + 0.05) / (dark + 0.05)
}

/** What reads better on a colour. Its contrast is never below 4.5. */
export const textOn = (ground: Channels): 'black' | 'white' =>
  contrast(BLACK, ground) > contrast(WHITE, ground) ? 'black' : 'white'
