import { debounce } from '../../ext/timing.ts'
import type { TabPair } from '../../messages/splitView.ts'
import type { ViewBounds } from '../../messages/tabs/pages.ts'
import { icon } from '../elements/icon.ts'
import { FOCUS_SETTLES } from '../elements/topLayer.ts'
import { tabBar } from '../navbar/tabBar.ts'
import { tabEditor } from '../navbar/tabEditor.ts'
import { neighbours } from '../neighbours.ts'
import { tabs, tasks } from '../tabState/tabState.ts'
import { browserUI } from '../tabs/browserUI.ts'
import { commandBus } from '../util/commandBus.ts'
import { swallow } from '../util/debug.ts'
import { ipc } from '../util/ipc.ts'
import { settings } from '../util/settings/settings.ts'
import { tabRecord, webviews } from '../webviews/webviews.ts'
import { focusMode } from '../windows/focusMode.ts'
import { keybindings } from '../windows/keybindings.ts'
import { clampRatio, layOutPanes, ratioAt, type Side } from './panes.ts'
import { createSplitFrame } from './splitFrame.ts'

interface Split extends TabPair {
  ratio: number
}

const NEW_TAB = 'zuli://newtab'
const SIDES = { a: 'left', b: 'right' } as const
const DRAG = 'splitDrag'

let split: Split | undefined
/** It has given way to the preview of a device. */
let interrupted: TabPair | null = null
let frame: ReturnType<typeof createSplitFrame>
let isShown = false
let isDragging = false
let isPlacing = false

const sideOf = (tabId: string | null): Side | undefined => {
  if (!split || tabId === null) return undefined
  if (tabId === split.a) return 'a'
  return tabId === split.b ? 'b' : undefined
}

const isCovered = () => webviews.placeholderRequests.length > 0

/** Two pages side by side: two tabs of a task, which keep their sides whichever of them is selected. */
export const splitView = {
  /** False while another tab is selected; the split comes back with one of its own. */
  isShown: (): boolean => sideOf(webviews.selectedId) !== undefined,
  isPane: (tabId: string): boolean => sideOf(tabId) !== undefined,
  pair: (): TabPair | null => (split ? { a: split.a, b: split.b } : null),
  beside(tabId: string): string | undefined {
    const side = sideOf(tabId)
    return side && split?.[side === 'a' ? 'b' : 'a']
  },

  open(a: string, b: string): boolean {
    if (a === b || !tabs.has(a) || !tabs.has(b)) return false
    interrupted = null
    commandBus.send('responsive', { preset: 'off' })
    endDrag({ isCancelled: true })
    for (const id of [a, b]) {
      if (!webviews.hasViewForTab(id)) webviews.add(id)
      if (!tabs.get(id)?.url) webviews.update(id, NEW_TAB)
    }
    split = { a, b, ratio: clampRatio(settings.get('splitViewRatio')) }
    ipc.send('split:set-pair', { a, b })
    webviews.boundsFilter = narrow
    if (splitView.isShown()) placePages()
    else browserUI.switchToTab(a)
    announce()
    return true
  },

  /** Puts a tab, or the one used last, beside the selected tab. */
  openWith(tabId?: string): void {
    const selected = tabs.getSelected()
    if (selected === null) return
    const partner = tabId === selected ? undefined : tabId
    const known = partner ?? recentOtherTab(selected)
    if (known === undefined && focusMode.refuses()) return
    splitView.open(selected, known ?? addPartner(selected))
  },

  toggle(tabId?: string): void {
    if (split && (tabId === undefined || splitView.isPane(tabId))) splitView.close()
    else splitView.openWith(tabId)
  },

  close(): void {
    if (!split) return
    endDrag({ isCancelled: true })
    split = undefined
    webviews.boundsFilter = null
    ipc.send('split:clear')
    show(false)
    placePages()
    announce()
  },

  swap(): void {
    if (!split) return
    const { a, b, ratio } = split
    split = { a: b, b: a, ratio }
    ipc.send('split:set-pair', splitView.pair()!)
    placePages()
    announce()
  },

  setRatio(ratio: number): void {
    if (!split) return
    split.ratio = clampRatio(ratio)
    settings.set('splitViewRatio', Number(split.ratio.toFixed(3)))
    placePages()
  },

  /** Ends the split when a pane was closed or the two came into different tasks. */
  validate(): void {
    if (!split) return
    const task = tasks.getTaskContainingTab(split.a)
    if (!task?.tabs.has(split.b)) splitView.close()
  },

  initialize(): void {
    frame = createSplitFrame({
      select: side => split && select(split[side]),
      swap: splitView.swap,
      close: splitView.close,
      moveDivider: splitView.setRatio,
      stepDivider: by => split && splitView.setRatio(Math.round((split.ratio + by) * 100) / 100),
      startDrag,
      drag,
      endDrag,
    })

    tasks.on('tab-destroyed', splitView.validate)
    tasks.on('tab-splice', splitView.validate)
    tasks.on('state-sync-change', splitView.validate)
    tasks.on('tab-updated', (...[tabId, key]) => {
      if (!splitView.isPane(tabId)) return
      if (key === 'title' || key === 'url') updateTitles()
      // A page that crashed has a new one.
      if (key === 'hasWebContents') queuePlacement()
    })
    webviews.bindEvent('view-hidden', () => {
      if (isCovered() && !isDragging) show(false)
    })
    tabBar.events.on('tab-created', markTab)
    // While the window is in the background a click comes without the focus.
    webviews.bindEvent('input-event', selectPane)
    webviews.bindEvent(
      'focus',
      debounce(async tabId => {
        // A busy page tells of it late, when the user may have gone back to the other pane.
        const isThere = await webviews.callAsync(tabId, 'isFocused').catch(swallow)
        if (isThere && webviews.isPage(document.activeElement)) selectPane(tabId)
      }, FOCUS_SETTLES),
    )

    keybindings.defineShortcut('toggleSplitView', () => splitView.toggle())
    commandBus.handle('split-toggle', ({ tabId }) => {
      const isTab = typeof tabId === 'string' && tasks.getTaskContainingTab(tabId) !== null
      splitView.toggle(isTab ? tabId : undefined)
    })
    commandBus.handle('split-swap', splitView.swap)
    commandBus.handle('split-close', () => {
      interrupted = splitView.pair()
      splitView.close()
    })
    commandBus.handle('split-resume', () => {
      const { a, b } = interrupted ?? {}
      const selected = tabs.getSelected()
      if (a && b && (selected === a || selected === b)) splitView.open(a, b)
    })
  },
}

neighbours.splitView = splitView

function select(tabId: string): void {
  if (tabs.has(tabId) && tabId !== tabs.getSelected()) browserUI.switchToTab(tabId)
}

/** The user has gone into its page. */
function selectPane(tabId: string): void {
  if (!splitView.isShown() || !splitView.isPane(tabId) || isCovered()) return
  tabEditor.forget(tabId)
  select(tabId)
}

const recentOtherTab = (tabId: string): string | undefined =>
  tabs.byLastUse().find(({ id }) => id !== tabId)?.id

function addPartner(tabId: string): string {
  const partner = tabs.add({ url: NEW_TAB, private: tabRecord(tabId)?.private })
  browserUI.addTab(partner, { enterEditMode: false, openInBackground: true })
  return partner
}

/** Gives the selected tab's page its pane. The page beside it follows every change of these bounds. */
function narrow(area: ViewBounds): ViewBounds | undefined {
  queuePlacement()
  const side = sideOf(webviews.selectedId)
  return split && side && layOutPanes(area, split.ratio)[side]
}

/** The selected tab's own message leaves first: the other page is placed beside it. */
function queuePlacement(): void {
  if (isPlacing) return
  isPlacing = true
  queueMicrotask(() => {
    isPlacing = false
    placePartner()
  })
}

function placePages(): void {
  if (!isCovered()) webviews.resize()
}

function placePartner(): void {
  if (!split || isCovered()) return
  const side = sideOf(webviews.selectedId)
  if (!side) {
    if (isShown) ipc.send('split:hide')
    show(false)
    return
  }
  const partnerSide = side === 'a' ? 'b' : 'a'
  const partner = split[partnerSide]
  // Another window may have taken it; the split ends in a moment.
  if (!tabs.has(partner)) return
  if (!webviews.hasViewForTab(partner)) webviews.add(partner)
  const bounds = placeFrame(split)[partnerSide]
  ipc.send('split:show', { id: partner, bounds })
  webviews.emitEvent('view-beside', partner, [bounds])
  show(true)
}

function placeFrame({ ratio }: Split): Record<Side, ViewBounds> {
  const area = webviews.getPageArea()
  const panes = layOutPanes(area, ratio)
  frame.place(area, panes, ratio)
  updateTitles()
  return panes
}

/** The header moves the page's top edge: whatever is laid out beside the page has to follow. */
function show(isNowShown: boolean): void {
  if (isShown === isNowShown) return
  isShown = isNowShown
  frame.toggle(isShown)
  if (!isShown && webviews.selectedId !== null)
    webviews.emitEvent('view-beside', webviews.selectedId, [undefined])
  requestAnimationFrame(() => dispatchEvent(new Event('resize')))
}

function updateTitles(): void {
  for (const side of ['a', 'b'] as const) {
    const tab = split && tabs.get(split[side])
    if (!tab) continue
    frame.setTitle(side, {
      text: tab.title || tab.url || 'New tab',
      isSelected: tab.id === webviews.selectedId,
    })
  }
}

/** The pages are hidden meanwhile, so that only the interface has to follow the pointer. */
function startDrag(): void {
  if (!split) return
  isDragging = true
  webviews.requestPlaceholder(DRAG)
  frame.toggleDrag(true)
}

function drag(x: number): void {
  if (!split || !isDragging) return
  split.ratio = ratioAt(x, webviews.getPageArea())
  placeFrame(split)
}

function endDrag({ isCancelled = false } = {}): void {
  if (!isDragging) return
  isDragging = false
  frame.toggleDrag(false)
  if (split && !isCancelled) splitView.setRatio(split.ratio)
  webviews.hidePlaceholder(DRAG)
}

/** The tab strip hears of every new pair. */
function announce(): void {
  for (const [tabId, element] of tabBar.tabElementMap) markTab(tabId, element)
}

function markTab(tabId: string, element: HTMLElement): void {
  const side = sideOf(tabId)
  element.classList.toggle('corv-split-a', side === 'a')
  element.classList.toggle('corv-split-b', side === 'b')
  element.querySelector('.corv-split-badge')?.remove()
  if (!side) return
  const badge = icon('carbon:split-screen')
  badge.classList.add('corv-split-badge')
  badge.ariaHidden = null
  badge.role = 'img'
  badge.title = `In split view (${SIDES[side]} pane)`
  badge.ariaLabel = badge.title
  element.querySelector('.title-container')?.before(badge)
}
