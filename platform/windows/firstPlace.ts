import { setTimeout as sleep } from 'node:timers/promises'
import { swallow } from '../debug.ts'
import type { Rectangle } from '../inWindow/wire.ts'
import type { Session } from '../protocol/session.ts'

const LOOK_EVERY = 25
/** Counted in looks, so that a busy computer gets more time. */
const CALM_LOOKS = 60
/** Some window managers never change a window's state. */
const LIMIT = 10_000

/**
 * Chromium maximises a new window when the one before it is maximised, whatever place was asked for. The window
 * manager may obey that only after our correction, so the window is watched until it has stayed as it should be, or until
 * the user has a wish of their own, which the signal tells.
 */
export async function undoMaximizing(
  browser: Session,
  targetId: string,
  place: Rectangle,
  signal: AbortSignal,
): Promise<void> {
  const { x: left, y: top, width, height } = place
  const deadline = Date.now() + LIMIT
  let wasMaximized = false
  for (let calm = 0; calm < CALM_LOOKS && Date.now() < deadline; await sleep(LOOK_EVERY)) {
    const { windowId, bounds } = await browser.send('Browser.getWindowForTarget', { targetId })
    if (signal.aborted) return
    const isMaximized = bounds.windowState === 'maximized'
    if (isMaximized || wasMaximized) {
      const wanted = isMaximized ? { windowState: 'normal' as const } : { left, top, width, height }
      await browser.send('Browser.setWindowBounds', { windowId, bounds: wanted }).catch(swallow)
    }
    calm = isMaximized ? 0 : calm + 1
    wasMaximized = isMaximized
  }
}
