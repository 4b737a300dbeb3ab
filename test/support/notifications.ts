import { spawnSync } from 'node:child_process'
import { xdotool } from './pointer.ts'
import { keepTrying } from './wait.ts'

/** Without a notification service the engine draws each in a window of the display. These are their ids. */
export function shownNotifications(): string[] {
  const windows = xdotool('search', '--onlyvisible', '--maxdepth', 1, '--name', '').trim().split('\n')
  const typeOf = (id: string) => spawnSync('xprop', ['-id', id, '_NET_WM_WINDOW_TYPE']).stdout
  return windows.filter(id => typeOf(id).includes('NOTIFICATION'))
}

/** Clicks the text of a notification as soon as one has slid into the screen. */
export async function clickNotification(): Promise<void> {
  let before = ''
  const id = await keepTrying('a notification at rest', () => {
    const [first] = shownNotifications()
    const place = first ? xdotool('getwindowgeometry', first) : ''
    const isAtRest = place === before
    before = place
    return isAtRest ? first : undefined
  })
  xdotool('mousemove', '--window', id, 100, 60, 'click', 1)
}
