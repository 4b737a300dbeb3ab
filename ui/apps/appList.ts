import type { PublicApp } from '../../messages/apps.ts'
import { make } from '../elements/make.ts'
import { swallow } from '../util/debug.ts'
import { ipc } from '../util/ipc.ts'

const listeners = new Set<() => void>()
let apps: readonly PublicApp[] = []

/** The installed apps, as the main process last told them. */
export const appList = {
  get apps(): readonly PublicApp[] {
    return apps
  },

  onChange(listener: () => void): void {
    listeners.add(listener)
  },

  /** A list that can't be had leaves the last one. */
  async refresh(): Promise<void> {
    const answer = await ipc.invoke('apps:list').catch(swallow)
    if (answer?.ok) apps = answer.apps
    for (const listener of listeners) listener()
  },
}

/** The app's own picture, and without one the first letter of its name. */
export function appIcon(icon: string | null, name: string, className: string): HTMLElement {
  if (icon?.startsWith('data:image/png;base64,')) {
    const picture = Object.assign(make('img'), { src: icon, alt: '', draggable: false })
    return Object.assign(make('span', `app-icon ${className}`, picture), { ariaHidden: 'true' })
  }
  const [letter = '?'] = name
  return Object.assign(make('span', `app-icon app-letter ${className}`, letter.toUpperCase()), {
    ariaHidden: 'true',
  })
}
