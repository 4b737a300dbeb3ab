import type { FrameDocument } from '../pages/frames.ts'
import type { PageView } from '../pages/pageView.ts'
import { toStandInAddress } from './standIn.ts'

/** A page of an extension that lies over its stand-in in a tab. */
export interface Cover {
  /** Both go to the stand-in, from which the tab has them. */
  setTitle(title: string): void
  setAddress(url: string): void
  remove(): void
}

/** The page is loaded once `isReady` settles. `name` is what it will give as its place. */
export function coverStandIn(
  page: PageView,
  standIn: FrameDocument,
  isReady: Promise<unknown>,
  name: string,
): Cover {
  const { guest, frames } = page.live!
  let isRemoved = false
  const inStandIn = (code: string) => void frames.evaluate(standIn, code).catch(() => {})
  isReady.then(
    () => (isRemoved ? undefined : guest.command('cover', { url: standIn.url, name })),
    () => {},
  )
  return {
    setTitle: title => inStandIn(`document.title = ${JSON.stringify(title)}`),
    setAddress(url) {
      if (url !== standIn.url)
        inStandIn(`history.replaceState(null, '', ${JSON.stringify(toStandInAddress(url))})`)
    },
    remove() {
      isRemoved = true
      guest.command('cover', null)
    },
  }
}
