import type { Protocol } from 'devtools-protocol'
import { APP_ORIGIN } from '../engine/app.ts'
import type { Session } from '../protocol/session.ts'

/** The engine's tools and its print dialog are ours to show; a test tool at the developer port starts on the empty page. */
const WANTED = /^(?:about:blank|devtools:|chrome:\/\/print\b|chrome-extension:)/

/**
 * Closes what a command of Chromium's has opened, such as its history: a browser window without our interface, in
 * which none of the user's settings hold. Needs the discovery of "page" targets.
 */
export function closeStrayWindows(browser: Session): void {
  const judged = new Set<string>()

  function judge({
    targetInfo: { type, targetId, url, openerId },
  }: Protocol.Target.TargetCreatedEvent): void {
    if (type !== 'page' || url === '' || judged.has(targetId)) return
    judged.add(targetId)
    if (openerId || WANTED.test(url) || url.startsWith(APP_ORIGIN)) return
    browser.tell('Target.closeTarget', { targetId })
  }

  browser.on('Target.targetCreated', judge)
  browser.on('Target.targetInfoChanged', judge)
  browser.on('Target.targetDestroyed', ({ targetId }) => judged.delete(targetId))
}
