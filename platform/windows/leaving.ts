import type { Session } from '../protocol/session.ts'

interface Leaving {
  /** The program itself loads the page anew. */
  isWanted(): boolean
  onReload(): void
  onClose(): void
}

/** The engine asks the same question before it closes a window and before it reloads it. Neither is left to it. */
export function decideLeaving(session: Session, { isWanted, onReload, onClose }: Leaving): void {
  let isReload = false
  session.on('Page.frameStartedNavigating', ({ navigationType }) => {
    isReload = navigationType === 'reload' || navigationType === 'reloadBypassingCache'
  })
  session.on('Page.frameNavigated', () => {
    isReload = false
  })
  session.on('Page.javascriptDialogOpening', ({ type }) => {
    if (type !== 'beforeunload') return
    const act = isReload ? onReload : onClose
    isReload = false
    // Chromium shows a question of its own until it is answered; the decision is ours, and takes its time.
    session.tell('Page.handleJavaScriptDialog', { accept: isWanted() })
    if (!isWanted()) act()
  })
}
