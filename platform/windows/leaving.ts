import type { Protocol } from 'devtools-protocol'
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
  /** What the window's page or a frame in it asks the user now. */
  let question: Protocol.Page.JavascriptDialogOpeningEvent | undefined

  function decide(): void {
    // Chromium shows a question of its own until it is answered; the decision is ours, and takes its time.
    session.tell('Page.handleJavaScriptDialog', { accept: isWanted() })
    if (isWanted()) return
    if (isReload) onReload()
    else onClose()
  }

  session.on('Page.frameStartedNavigating', ({ frameId, navigationType }) => {
    if (frameId !== ownId) return
    isReload = navigationType.startsWith('reload') && !isWanted()
    // Over any question, such as an extension's `confirm`, the engine reloads without asking this one.
    if (!isReload || !question) return
    isReload = false
    onUnaskedReload()
    // Whether the stopped reload has ended the question is a matter of chance.
    session.tell('Page.handleJavaScriptDialog', { accept: false })
  })
  session.on('Page.javascriptDialogOpening', opening => {
    question = opening
    if (opening.type === 'beforeunload' && opening.frameId === ownId) decide()
  })
  session.on('Page.javascriptDialogClosed', () => {
    question = undefined
  })
  return () => {
    // A frame's question is the user's to answer, unless the frame was only the first to be asked for the whole window.
    if (question?.type === 'beforeunload') decide()
    isReload = false
  }
}
