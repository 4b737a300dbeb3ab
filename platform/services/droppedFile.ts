import type { NativeWindow } from '../windows/nativeWindow.ts'

/**
 * The path of a file that the user dropped on a window, which only the engine knows. The interface page holds the
 * `File` under a global name.
 */
export async function pathOfDroppedFile({ session }: NativeWindow, globalName: string): Promise<string> {
  const { result } = await session.send('Runtime.evaluate', { expression: `globalThis.${globalName}` })
  if (!result.objectId) throw new Error('No file was dropped')
  const { path } = await session.send('DOM.getFileInfo', { objectId: result.objectId })
  session.tell('Runtime.releaseObject', { objectId: result.objectId })
  if (!path) throw new Error('What was dropped is no file of this computer')
  return path
}
