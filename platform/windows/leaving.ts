import type { Session } from '../protocol/session.ts'

interface Leaving {
  /** The window's own page. */
  frameId: string
  /** The program itself loads the page anew. */
  isWanted(): boolean
  onReload(): void
  /** A reload has begun without a question, and goes on unless it is stopped. */
  onUnaskedReload(): void
  onClose(): void
}

/**
 * The engine asks the same question before it closes a window and before it reloads it. Neither is left to it. Call what
 * this gives when the window's page was asked whether it may go.
 */
export function decideLeaving(
  session: Session,
  { frameId: ownId, isWanted, onReload, onUnaskedReload, onClose }: Leaving,
): () => void {
  let isReload = false
  let isDecided = false
  /** It may be for a page of its own, which is the user's to answer, or first to be asked for the whole window. */
  let isFrameAsking = false
  /** Over any question, such as an extension's `confirm`, the engine reloads without asking this one. */
  let isQuestionOpen = false

  function decide(): void {
    const act = isReload ? onReload : onClose
    isReload = false
    // Chromium shows a question of its own until it is answered; the decision is ours, and takes its time.
    session.tell('Page.handleJavaScriptDialog', { accept: isWanted() })
    if (!isDecided && !isWanted()) act()
    isDecided = true
  }

  session.on('Page.frameStartedNavigating', ({ frameId, navigationType }) => {
    isReload = navigationType === 'reload' || navigationType === 'reloadBypassingCache'
    if (!isReload || !isQuestionOpen || frameId !== ownId || isWanted()) return
    isReload = false
    onUnaskedReload()
  })
  session.on('Page.frameNavigated', () => {
    isReload = false
    isDecided = false
  })
  session.on('Page.javascriptDialogOpening', ({ type, frameId }) => {
    isQuestionOpen = true
    if (type !== 'beforeunload') return
    if (frameId === ownId) decide()
    else isFrameAsking = true
  })
  session.on('Page.javascriptDialogClosed', () => {
    isFrameAsking = false
    isQuestionOpen = false
  })
  return () => {
    if (isFrameAsking) decide()
    isDecided = false
  }
}
