import { clamp } from '../../ext/clamp.ts'
import type { TabPair } from '../../messages/splitView.ts'
import type { ViewBounds } from '../../messages/tabs/pages.ts'
import { handle } from '../../platform/router.ts'
import type { NativeWindow } from '../../platform/windows/nativeWindow.ts'
import { neighbours } from '../neighbours.ts'
import { canBeShown, getView } from '../tabs/viewManager.ts'
import { windows } from '../windows/windows.ts'

interface Split extends TabPair {
  /** Only the selected tab's page is shown, or none. */
  isSuspended: boolean
}

const splits = new WeakMap<NativeWindow, Split>()

const limited = (length: number, smallest: number) => Math.round(clamp(length, smallest, 20_000))

/** Nothing for bounds that are none. */
export function limitBounds({ x, y, width, height }: ViewBounds): ViewBounds | undefined {
  if (![x, y, width, height].every(Number.isFinite)) return undefined
  return {
    x: limited(x, -10_000),
    y: limited(y, -10_000),
    width: limited(width, 1),
    height: limited(height, 1),
  }
}

const isPane = (split: Split | undefined, id: string): split is Split => split?.a === id || split?.b === id

/** The tabs that stand side by side in a window, also while another tab hides them. */
export function panesOf(window: NativeWindow): string[] {
  const split = splits.get(window)
  return split ? [split.a, split.b] : []
}

/** The view manager shows and hides the selected tab's page; the one beside it is ours. */
function detachPartners(window: NativeWindow, ids = panesOf(window)): void {
  const { selectedView } = windows.getState(window)
  for (const id of ids) {
    const page = getView(id)
    if (id !== selectedView && page?.window === window) page.detach()
  }
}

function suspend(window: NativeWindow): void {
  const split = splits.get(window)
  if (!split) return
  split.isSuspended = true
  detachPartners(window)
}

function setPair({ a, b }: TabPair, window: NativeWindow): void {
  if (a === b) return
  const before = panesOf(window)
  splits.set(window, { a, b, isSuspended: false })
  detachPartners(
    window,
    before.filter(id => id !== a && id !== b),
  )
}

/** The selected tab's page has to be there first: while something covers the pages, none is shown. */
function showPartner({ id, bounds }: { id: string; bounds: ViewBounds }, window: NativeWindow): void {
  const split = splits.get(window)
  const { selectedView } = windows.getState(window)
  if (!isPane(split, id) || !selectedView || selectedView === id) return
  const page = getView(id)
  const place = limitBounds(bounds)
  if (!page || !place || !canBeShown(id) || getView(selectedView)?.window !== window) return
  split.isSuspended = false
  page.setBounds(place)
  page.attach(window)
}

/** Shows a second page beside the selected tab's in the windows that ask for it. */
export function initialize(): void {
  neighbours.split = {
    isPairView(window, view) {
      const split = splits.get(window)
      return split?.isSuspended === false && panesOf(window).some(id => getView(id) === view)
    },
    windowForView: id => windows.getAll().find(window => isPane(splits.get(window), id)),
    viewDestroyed(id) {
      for (const window of windows.getAll()) if (isPane(splits.get(window), id)) detachPartners(window, [id])
    },
    hide: suspend,
  }

  handle('split:set-pair', setPair)
  handle('split:show', showPartner)
  handle('split:hide', (_, window) => suspend(window))
  handle('split:clear', (_, window) => {
    detachPartners(window)
    splits.delete(window)
  })
}
