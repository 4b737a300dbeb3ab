import { cleanColor, contrastFor } from '../../ext/profiles/colors.ts'
import type { ProfileLook } from '../../messages/profiles.ts'
import { make } from '../elements/make.ts'

const FOLDER = 'ext/corvella/avatars/'

export const safeAvatarFile = (file: string | null): string | null =>
  file && /^[\w.-]+\.(png|jpe?g|webp|svg)$/i.test(file) ? file : null

const initialOf = (name: string) => ([...name.trim()][0] ?? '?').toUpperCase()

/** Gives an element the two colours with which avatars and swatches are painted. */
export function paint(element: HTMLElement, color: string): void {
  element.style.setProperty('--disc', cleanColor(color))
  element.style.setProperty('--on-disc', contrastFor(color))
}

/** The profile's picture, or without one the first letter of its name. */
export function avatarNode(
  { name, color, avatar }: ProfileLook,
  size: 'sm' | 'md' | 'lg' | 'xl' = 'md',
  element: HTMLElement = make('span'),
): HTMLElement {
  element.className = `corv-avatar ${size}`
  element.ariaHidden = 'true'
  paint(element, color)
  const file = safeAvatarFile(avatar)
  if (!file) {
    element.replaceChildren(initialOf(name))
    return element
  }
  const picture = make('img')
  picture.alt = ''
  picture.draggable = false
  picture.addEventListener('error', () => picture.replaceWith(initialOf(name)))
  picture.src = FOLDER + file
  element.replaceChildren(picture)
  return element
}
