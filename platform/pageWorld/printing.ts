import { wrapMethod } from './wrap.ts'

/** The engine's print dialog covers the window and takes its keyboard, whichever tab is shown there. */
export function printWhenShown(): void {
  let isWaiting = false
  wrapMethod(window, 'print', print => {
    if (!document.hidden) return print()
    if (isWaiting) return
    isWaiting = true
    const printNow = () => {
      isWaiting = false
      print()
    }
    document.addEventListener('visibilitychange', printNow, { once: true })
  })
}
