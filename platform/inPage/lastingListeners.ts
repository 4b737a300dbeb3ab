type Listening = Parameters<typeof addEventListener>

/**
 * Keeps the listeners of this world for as long as the window. A page can write its document anew, as many editors do
 * in their frames; that takes all listeners out, and the engine's own keys would act again.
 */
export function keepListeners(): void {
  const add = window.addEventListener.bind(window)
  const remove = window.removeEventListener.bind(window)
  let kept: Listening[] = []

  window.addEventListener = (...listening: Listening) => {
    kept.push(listening)
    add(...listening)
  }
  window.removeEventListener = (type: string, listener: Listening[1]) => {
    for (const listening of kept) if (listening[0] === type && listening[1] === listener) remove(...listening)
    kept = kept.filter(([name, each]) => name !== type || each !== listener)
  }
  // One that is there already is not added again.
  const renew = () => {
    for (const listening of kept) add(...listening)
  }
  const observer = new MutationObserver(renew)
  const watch = () => observer.observe(document, { childList: true })
  watch()
  // A frame's page can take over the window of the empty document before it.
  window.addEventListener('load', watch)
}
