// Taken before the page can replace them.
const { get: readHidden } = Object.getOwnPropertyDescriptor(Document.prototype, 'hidden')!
const { addEventListener, removeEventListener } = EventTarget.prototype

export const isHidden = (): boolean => readHidden!.call(document)

/** Calls once, as soon as the page is hidden or shown. The event alone proves nothing: the page may raise it too. */
function when(isExpected: () => boolean, act: () => void): void {
  const look = () => {
    if (!isExpected()) return
    removeEventListener.call(document, 'visibilitychange', look)
    act()
  }
  addEventListener.call(document, 'visibilitychange', look)
}

export const onceHidden = (act: () => void): void => when(isHidden, act)
export const onceShown = (act: () => void): void => when(() => !isHidden(), act)
