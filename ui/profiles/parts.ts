import { cleanColor } from '../../ext/profiles/colors.ts'
import type { ProfileEntry } from '../../messages/profiles.ts'
import { keyedButton, make } from '../elements/make.ts'
import { rovingRadios } from '../elements/rovingRadios.ts'
import { paint } from './avatar.ts'
import { data } from './profileData.ts'

/** What the card and the dialog both draw. */

export const nameOf = ({ name, id }: ProfileEntry): string => name || id

export const addressOf = ({ email }: ProfileEntry): string => email ?? 'Not signed in'

/** A name, which may be written in any direction, above a quieter line. */
export const twoLines = (name: string, detail: string, ...tags: HTMLElement[]): HTMLElement =>
  make(
    'span',
    'profile-lines',
    make('span', 'profile-line', make('bdi', 'profile-name', name), ...tags),
    make('span', 'profile-detail', detail),
  )

/** Read out when it gets a text, and unseen without one. */
export function errorLine(text = ''): HTMLElement {
  const line = make('p', 'profile-error', text)
  line.role = 'alert'
  return line
}

export function radioGroup(label: string, className: string, radios: HTMLElement[]): HTMLElement {
  const group = make('div', className, ...radios)
  group.ariaLabel = label
  rovingRadios(group)
  return group
}

export function asRadio(button: HTMLElement, name: string, isChecked: boolean): HTMLElement {
  button.role = 'radio'
  button.title = name
  button.ariaLabel = name
  button.ariaChecked = String(isChecked)
  return button
}

export function swatches(selected: string, pick: (color: string) => void): HTMLElement {
  const radios = data.colors.map(({ name, value }) => {
    const color = cleanColor(value)
    const swatch = keyedButton(`color ${color}`, 'profile-swatch', () => pick(color))
    paint(swatch, color)
    return asRadio(swatch, name, color === selected)
  })
  return radioGroup('Profile color', 'profile-swatches', radios)
}
