import { RECEIVER } from '../inPage/wire.ts'
import { callReceiver, type FrameDocument } from './frames.ts'

/** The user waits for the menu of the click. */
const LIMIT = 300

let calls = 0

/**
 * Hands the layer's script in a document the closed shadow root of the element that was right-clicked. Gives whether there
 * is one, and the click was on something in it.
 */
export async function enterClosedRoot({ session, contextId }: FrameDocument): Promise<boolean> {
  // Within one root the script can come upon the next, before this call is over.
  const objectGroup = `menu${++calls}`
  const expression = callReceiver({ type: 'menuHost' })
  try {
    const { result } = await session.send('Runtime.evaluate', { expression, contextId, objectGroup }, LIMIT)
    const { node } = await session.send('DOM.describeNode', { objectId: result.objectId }, LIMIT)
    const root = node.shadowRoots?.find(({ shadowRootType }) => shadowRootType === 'closed')
    if (!root) return false
    const { backendNodeId } = root
    const place = { executionContextId: contextId, objectGroup }
    const { object } = await session.send('DOM.resolveNode', { backendNodeId, ...place }, LIMIT)
    const functionDeclaration = `function () { return ${RECEIVER}({ type: 'menuRoot', root: this }) }`
    const { objectId } = object
    const answer = await session.send('Runtime.callFunctionOn', { objectId, functionDeclaration }, LIMIT)
    return answer.result.value === true
  } finally {
    session.tell('Runtime.releaseObjectGroup', { objectGroup })
  }
}
