import { isWebAddress, withoutWww } from '../../ext/addresses.ts'
import { debounce } from '../../ext/timing.ts'
import { isSameFactor, type ZoomState } from '../../messages/sites/zoom.ts'
import { icon } from '../elements/icon.ts'
import { connectPillButton, onShownPage } from '../navbar/pillButton.ts'
import { tabs, tasks } from '../tabState/tabState.ts'
import { ipc, refusal } from '../util/ipc.ts'
import type { Popover } from '../windows/popover.ts'

/** A burst of notices makes one request. */
const REFRESH_DELAY = 60

/** The zoom of the selected tab, while that is not 100 %. */
export interface ShownZoom {
  tabId: string
  factor: number
  percentage: string
  /** Absent in a private tab, where nothing is remembered. */
  site?: string
}

const button = document.getElementById('corv-zoom-btn') as HTMLButtonElement
let shown: ShownZoom | undefined
let popover: Popover | undefined
let seq = 0

function describe(tabId: string, { host, factor, private: isPrivate }: ZoomState): ShownZoom | undefined {
  if (!host || isSameFactor(factor, 1)) return undefined
  return {
    tabId,
    factor,
    percentage: `${Math.round(factor * 100)}%`,
    site: isPrivate ? undefined : withoutWww(host),
  }
}

function render(): void {
  button.hidden = !shown
  if (!shown) {
    delete button.dataset.factor
    if (popover?.isOpen()) popover.dismiss()
    return
  }
  const { factor, percentage, site } = shown
  button.replaceChildren(icon(factor > 1 ? 'carbon:zoom-in' : 'carbon:zoom-out'))
  button.title = `Zoom: ${percentage}${site ? ` for ${site}` : ''}`
  button.ariaLabel = button.title
  button.dataset.factor = String(factor)
  popover?.redraw()
}

async function refresh(): Promise<void> {
  const tabId = tabs.getSelected()
  const own = ++seq
  const isOfWeb = tabId !== null && isWebAddress(tabs.get(tabId)?.url)
  const answer = isOfWeb ? await ipc.invoke('zoom:get', tabId).catch(refusal) : undefined
  if (own !== seq || tabId !== tabs.getSelected()) return
  shown = isOfWeb && answer?.ok ? describe(tabId, answer) : undefined
  render()
}

async function toggle(): Promise<void> {
  const { makeZoomPopover } = await import('./zoomPopover.ts')
  popover ??= makeZoomPopover(button, () => shown)
  if (shown) popover.toggle()
}

/** The magnifier in the address pill. */
export const siteZoom = {
  initialize(): void {
    connectPillButton(button, toggle)

    const schedule = debounce(refresh, REFRESH_DELAY)
    ipc.on('corvZoomChanged', () => schedule())
    tasks.on('tab-selected', () => popover?.close())
    onShownPage(schedule)
  },
}
