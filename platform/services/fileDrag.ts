import type { NativeWindow } from '../windows/nativeWindow.ts'

/**
 * Makes every drag of an element in a window carry a file, which can be dropped on the desktop or another program.
 * The engine takes files only while a drag begins, so call it before: when the pointer comes to the element.
 */
export async function offerFileForDrag(window: NativeWindow, path: string, selector: string): Promise<void> {
  const { session } = window
  const { result } = await session.send('Runtime.evaluate', {
    expression: `Object.assign(document.createElement('input'), { type: 'file' })`,
  })
  const { objectId } = result
  // A file that the program itself puts there is one that the page may hand on.
  await session.send('DOM.setFileInputFiles', { objectId, files: [path] })
  await session.send('Runtime.callFunctionOn', {
    objectId,
    arguments: [{ value: selector }],
    functionDeclaration: `function (selector) {
      const element = document.querySelector(selector)
      if (element) element.ondragstart = ({ dataTransfer }) => {
        dataTransfer.items.add(this.files[0])
        dataTransfer.effectAllowed = 'copy'
      }
    }`,
  })
  session.tell('Runtime.releaseObject', { objectId: objectId! })
}
