import { send } from './line.ts'

/** No key comes to a document without elements, whose server has answered and not sent the page yet. */
export function tellOfFirstElement(): void {
  // No timer runs where the page may run no scripts: there nobody would tell of the element either.
  setTimeout(() => {
    if (document.documentElement) return
    send({ type: 'empty', isEmpty: true })
    const observer = new MutationObserver(() => {
      if (!document.documentElement) return
      observer.disconnect()
      send({ type: 'empty', isEmpty: false })
    })
    observer.observe(document, { childList: true })
  })
}
