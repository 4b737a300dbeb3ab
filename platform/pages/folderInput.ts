import { randomUUID } from 'node:crypto'
import { EXPECT_FOLDER, type FolderWay } from '../inPage/wire.ts'
import { GUESTS } from '../inWindow/guestWire.ts'
import type { PageView } from './pageView.ts'

/** A folder can hold very many files, and the call fails if the page goes meanwhile. */
const LIMIT = Number.POSITIVE_INFINITY

/**
 * Has a frame's input expect a folder, and gives whether there are any files in it. The engine reads no folder for a guest,
 * but it does for the window's page. The files that this one hands over know their place in the folder wherever the page
 * takes them.
 */
export async function expectFolder(
  { live }: PageView,
  frameId: string,
  backendNodeId: number,
  folder: string,
): Promise<boolean> {
  const frame = live?.frames.byId(frameId)
  if (!live || !frame) return false
  const token = randomUUID()
  const { object } = await frame.session.send('DOM.resolveNode', {
    backendNodeId,
    executionContextId: frame.contextId,
  })
  const { result: way } = await frame.session.send('Runtime.callFunctionOn', {
    objectId: object.objectId,
    functionDeclaration: `function (token) { return ${EXPECT_FOLDER}(this, token) }`,
    arguments: [{ value: token }],
    returnByValue: true,
  })
  const { id, window } = live.guest
  const about = { token, ...(way.value as FolderWay) }
  const { result: input } = await window.session.send('Runtime.evaluate', {
    expression: `${GUESTS}.folderInput('${id}', ${JSON.stringify(about)})`,
    objectGroup: token,
  })
  try {
    await window.session.send('DOM.setFileInputFiles', { objectId: input.objectId, files: [folder] })
    return (await live.frames.ask(frame, { type: 'awaitFolder' }, LIMIT)) === true
  } finally {
    window.session.tell('Runtime.releaseObjectGroup', { objectGroup: token })
  }
}
