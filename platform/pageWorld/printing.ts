import { page } from './line.ts'
import { isHidden, onceShown } from './visibility.ts'
import { standIn, wrapMethod } from './wrap.ts'

/**
 * A page counts on `print()` to return only when its dialog has gone, and may close itself next. What is held is
 * whatever closes the page by now, as the program puts a way of its own there after us.
 */
function holdClose(target: Window): () => void {
  const { close } = target
  let isHeld = true
  let isWanted = false
  target.close = standIn(close, {
    apply(_close, self) {
      // A frame that is taken away before its turn prints no more.
      if (isHeld && !closed) isWanted = true
      else close.call(self)
    },
  })
  return () => {
    isHeld = false
    if (isWanted) close.call(target)
  }
}

/** The engine's print dialog covers the window and takes its keyboard, whichever tab is shown there. */
export function printWhenShown(): void {
  let isWaiting = false
  function whenShown(print: () => unknown): void {
    if (!isHidden()) print()
    else if (!isWaiting) {
      isWaiting = true
      const letClose = holdClose(page ?? window)
      onceShown(() => {
        isWaiting = false
        print()
        letClose()
      })
    }
  }
  wrapMethod(window, 'print', whenShown)
  wrapMethod<Document, boolean>(Document.prototype, 'execCommand', (run, _self, args) => {
    // Read only once: an object may name another command the next time.
    const command = String(args[0])
    args[0] = command
    if (command.toLowerCase() !== 'print') return run()
    whenShown(run)
    return true
  })
}
