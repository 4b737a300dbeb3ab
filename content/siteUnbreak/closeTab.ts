const CLOSE = 'close-window'

/** In the page's own world. The engine closes no tab that has a history. */
export function replaceClose(): void {
  if (window !== top) return
  const post = postMessage.bind(window)
  // As a proxy it keeps its name, and still reads as the engine's own.
  window.close = new Proxy(close, {
    apply(closeWindow, self) {
      const wasClosed = closed
      closeWindow.call(self)
      // Where the engine itself tells of it, as in a pop-up, `closed` is true at once, and stays so if the user keeps it.
      if (wasClosed || !closed) post(CLOSE, '*')
    },
  })
}

/** In the content script. A frame that posts the same is not heard. */
export function relayClose(): void {
  if (!corvellaPage.isTopFrame) return
  addEventListener('message', ({ source, data, isTrusted }) => {
    if (isTrusted && source === window && data === CLOSE) corvellaPage.send(CLOSE)
  })
}
