/** Passes calls on, at most one in an interval; the last of a burst is never lost. */
export function createChangeNotice(send: () => void, interval = 2000): () => void {
  let sentAt = Number.NEGATIVE_INFINITY
  let pending: NodeJS.Timeout | undefined

  function sendNow(): void {
    pending = undefined
    sentAt = performance.now()
    send()
  }

  return () => {
    if (pending) return
    const wait = sentAt + interval - performance.now()
    if (wait <= 0) sendNow()
    else pending = setTimeout(sendNow, wait).unref()
  }
}
