import { receive, send } from './line.ts'

/** Its page may have a process of its own once it is there. */
const isOnItsWay = (frame: HTMLElement) =>
  frame instanceof HTMLIFrameElement &&
  frame.contentDocument?.URL === 'about:blank' &&
  /^https?:/.test(frame.src)

/**
 * In a guest, the engine hands what a frame with a process of its own prints to the window's page, and the guest's waits
 * for it for ever. So its place stays empty on paper.
 *
 * The page can't see which frames these are, and `print()` waits for no answer: all that it can't read are hidden at
 * first. The main process then tells of each frame, which still gets through before the preview is made.
 */
export function printWithoutForeignFrames(): void {
  let hidden: Map<HTMLElement, Animation> | undefined
  // An animation leaves no trace in the element.
  const hide = (frame: HTMLElement) =>
    hidden?.set(frame, frame.animate({ visibility: ['hidden', 'hidden'] }, { duration: Infinity }))
  receive('printedFrame', ({ frame, isForeign }) => {
    if (!isForeign && !isOnItsWay(frame)) hidden?.get(frame)?.cancel()
    // It is in a shadow root, or an element of another kind.
    else if (!hidden?.has(frame)) hide(frame)
  })
  addEventListener('beforeprint', () => {
    hidden = new Map()
    for (const frame of document.querySelectorAll('iframe'))
      if (!frame.contentDocument || isOnItsWay(frame)) hide(frame)
    send({ type: 'print', isOpen: true })
  })
  addEventListener('afterprint', () => {
    send({ type: 'print', isOpen: false })
    for (const animation of hidden?.values() ?? []) animation.cancel()
    hidden = undefined
  })
}
