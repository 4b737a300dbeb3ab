import type { ToolbarAction } from '../../messages/extensions.ts'
import { make } from '../elements/make.ts'

const BADGE_LENGTH = 4

export const safeIconUrl = (value: unknown): string | null =>
  typeof value === 'string' &&
  /^data:image\/(?:png|jpeg|gif|webp|bmp|x-icon|vnd\.microsoft\.icon|svg\+xml);/i.test(value)
    ? value
    : null

/** Without a picture it shows the first letter of the name. */
export function extIcon(
  { name, iconDataUrl }: { name: string; iconDataUrl: string | null },
  size: number,
): HTMLElement {
  const src = safeIconUrl(iconDataUrl)
  const [letter = '?'] = name.trim()
  const box = src
    ? make('span', 'ext-icon', Object.assign(make('img'), { src, alt: '', draggable: false }))
    : make('span', 'ext-icon is-letter', letter.toUpperCase())
  box.ariaHidden = 'true'
  box.style.setProperty('--size', `${size}px`)
  return box
}

/** None without a text. */
export function badgeOf(action: ToolbarAction | undefined): HTMLElement[] {
  if (!action?.badgeText) return []
  const badge = make('span', 'ext-badge', [...action.badgeText].slice(0, BADGE_LENGTH).join(''))
  const color = action.badgeColor ?? ''
  if (CSS.supports('color', color)) badge.style.setProperty('--badge', color)
  return [badge]
}
