import type { NativeWindow } from '../windows/nativeWindow.ts'

/**
 * Puts a file into the drag that the user is about to start in a window, so that it can be dropped on the desktop
 * or another program. The engine takes files only while a drag begins: call it when the button goes down.
 */
export async function offerFileForDrag(window: NativeWindow, path: string): Promise<void> {
  const { session } = window
  const { result } = await session.send('Runtime.evaluate', {
    expression: `Object.assign(document.createElement('input'), { type: 'file' })`,
  })
  const { objectId } = result
  // A file that the program itself puts there is one that the page may hand on.
  await session.send('DOM.setFileInputFiles', { objectId, files: [path] })
  await session.send('Runtime.callFunctionOn', {
    objectId,
    functionDeclaration: `function () {
      const over = new AbortController()
      addEventListener('dragstart', event => {
        event.dataTransfer.items.add(this.files[0])
        event.dataTransfer.effectAllowed = 'copy'
      }, { signal: over.signal })
      for (const end of ['pointerup', 'dragend', 'pointerdown']) {
        addEventListener(end, () => over.abort(), { signal: over.signal, capture: true })
      }
    }`,
  })
  session.tell('Runtime.releaseObject', { objectId: objectId! })
}
