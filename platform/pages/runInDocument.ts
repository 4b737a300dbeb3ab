import type { FrameDocument, Frames } from './frames.ts'

/**
 * Runs code, as the body of a function, in the page's own world of this very document. A plain
 * evaluation would run in whatever document the frame shows when it arrives.
 */
export async function runInDocument(frames: Frames, document: FrameDocument, code: string): Promise<void> {
  const { session } = document
  const { result } = await session.send('Runtime.evaluate', { expression: 'window' })
  const { objectId } = result
  // A new document is reported before anything is answered from it, and the handle dies with its document.
  if (!objectId || frames.main !== document) return
  const functionDeclaration = `function () {\n${code}\n}`
  session.tell('Runtime.callFunctionOn', { objectId, functionDeclaration, returnByValue: true })
  session.tell('Runtime.releaseObject', { objectId })
}
