import { isGuest } from './controlledFrame.ts'
import type { FromPage, WindowState } from './wire.ts'

const STATES: WindowState[] = ['minimized', 'maximized', 'fullscreen', 'normal']
/** The outer size can follow the inner one, without an event of its own. */
const OUTER_SIZE_LAGS = 500

/** Tells the main process where the native window is, in which state, whether it has the focus, and the theme. */
export function reportPlace(send: (message: FromPage) => void): void {
  const queries = STATES.map(state => ({ state, query: matchMedia(`(display-state: ${state})`) }))
  let last = ''

  function report(): void {
    // This script also runs in the frame inside each guest element, whose size is not the window's.
    if (window !== top) return
    // A window that is still being made has no size yet, and may get it without an event.
    if (outerWidth === 0) {
      requestAnimationFrame(report)
      return
    }
    const { availLeft, availTop } = screen as Screen & { availLeft?: number; availTop?: number }
    const place: FromPage = {
      type: 'place',
      bounds: { x: screenX, y: screenY, width: outerWidth, height: outerHeight },
      state: queries.find(({ query }) => query.matches)?.state ?? 'normal',
      contentSize: { width: innerWidth, height: innerHeight },
      workArea: {
        x: availLeft ?? 0,
        y: availTop ?? 0,
        width: screen.availWidth,
        height: screen.availHeight,
      },
    }
    const now = JSON.stringify(place)
    if (now === last) return
    last = now
    send(place)
  }

  let later: ReturnType<typeof setTimeout> | undefined
  function reportTwice(): void {
    report()
    clearTimeout(later)
    later = setTimeout(report, OUTER_SIZE_LAGS)
  }

  for (const { query } of queries) query.addEventListener('change', reportTwice)
  addEventListener('resize', reportTwice)
  addEventListener('move', report)
  // One that was maximised before it had a size tells of no change. One that is yet to be would count as normal.
  for (const type of ['DOMContentLoaded', 'load'])
    addEventListener(type, () => matchMedia('(display-state: maximized)').matches && reportTwice())
  report()

  const reportFocus = (hasFocus: boolean) => {
    const isInTab = !hasFocus && isGuest(document.activeElement)
    send({ type: 'focus', hasFocus, isInTab })
  }
  addEventListener('focus', () => reportFocus(true))
  addEventListener('blur', () => reportFocus(false))
  if (document.hasFocus()) reportFocus(true)

  const dark = matchMedia('(prefers-color-scheme: dark)')
  const reportTheme = () => send({ type: 'theme', isDark: dark.matches })
  dark.addEventListener('change', reportTheme)
  reportTheme()
}
