import { swallow } from '../debug.ts'
import type { Session } from '../protocol/session.ts'

const ANSWER_LIMIT = 1000
/** No script that comes to an end soon asks that often. */
const ENDLESS = 20

/**
 * What a frame of a window asks, the engine asks by itself, and it ends when the answer finds the frame gone. Gives what
 * refuses the question: call it before a frame goes.
 */
export function followQuestions(
  window: Session,
  sessionOf: (frameId: string) => Session | undefined,
): () => Promise<void> {
  let askerId: string | undefined
  let refusing = 0
  let refused = 0
  const refuse = () => {
    refused++
    return window.send('Page.handleJavaScriptDialog', { accept: false }).catch(swallow)
  }

  window.on('Page.javascriptDialogOpening', ({ frameId }) => {
    askerId = frameId
    if (refusing > 0) refuse()
  })
  window.on('Page.javascriptDialogClosed', () => {
    askerId = undefined
  })

  return async () => {
    if (askerId === undefined) return
    const asker = sessionOf(askerId)
    if (refusing++ === 0) refused = 0
    await refuse()
    try {
      // The script goes on, and may have more to ask.
      await asker?.send('Runtime.evaluate', { expression: '0' }, ANSWER_LIMIT)
    } catch {
      if (refused >= ENDLESS) await asker?.send('Page.crash', undefined, ANSWER_LIMIT).catch(swallow)
    }
    refusing--
  }
}
