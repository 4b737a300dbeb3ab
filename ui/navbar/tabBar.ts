import type { TabRecord } from '../../messages/tabState.ts'
import { neighbours } from '../neighbours.ts'
import { tabs, tasks } from '../tabState/tabState.ts'
import { createEmitter } from '../util/emitter.ts'
import { settings } from '../util/settings/settings.ts'
import { updateTab as updateRecord, webviews } from '../webviews/webviews.ts'
import { progressBar } from './progressBar.ts'
import { makeSortable } from './tabDragging.ts'
import { makeTabElement, updateTabElement } from './tabElement.ts'
import { moveWithKeys, scrollWithWheel } from './tabListInput.ts'
import { closeBySwipe } from './tabSwipe.ts'

interface TabBarEvents {
  'tab-selected': [tabId: string]
  'tab-closed': [tabId: string]
  /** A tab has a new element: whoever marks tabs marks this one. */
  'tab-created': [tabId: string, element: HTMLElement]
}

/** With less room for each tab, in pixels, the strip draws them closer. */
const COMPACT_BELOW = 190
const REDRAWING_KEYS: ReadonlySet<string> = new Set([
  'title',
  'secure',
  'url',
  'muted',
  'hasAudio',
  'favicon',
  'pinned',
] satisfies (keyof TabRecord)[])

const navBar = document.getElementById('navbar') as HTMLElement
const container = document.getElementById('tabs') as HTMLElement
const containerInner = document.getElementById('tabs-inner') as HTMLElement
const tabElementMap = new Map<string, HTMLElement>()
const events = createEmitter<TabBarEvents>()

const scrollToActiveTab = () =>
  containerInner.querySelector('.tab-item.active')?.scrollIntoView({ block: 'nearest', inline: 'nearest' })

let isClosedByClick = false

/** The next tab comes under the pointer, so that it can be closed with another click. The last one has to grow for that. */
function closeByClick(element: HTMLElement, close: () => void): void {
  const next = element.nextElementSibling
  // In a crowded strip, the selected tab is wider than the others.
  if (next) containerInner.style.setProperty('--kept-width', `${next.getBoundingClientRect().width}px`)
  containerInner.classList.toggle('keeps-widths', next !== null)
  isClosedByClick = true
  close()
  isClosedByClick = false
}

const letWidthsGo = () => containerInner.classList.remove('keeps-widths')

/** The tabs of the shown task. The strip only reports what the user wants of a tab; others do it. */
export const tabBar = {
  navBar,
  tabElementMap,
  events,

  /** Nothing for a tab of another task. */
  getTab: (tabId: string): HTMLElement | undefined => tabElementMap.get(tabId),

  setActiveTab(tabId: string): void {
    const before = containerInner.querySelector<HTMLElement>('.tab-item.active')
    before?.classList.remove('active')
    before?.removeAttribute('aria-selected')
    if (before) before.tabIndex = -1

    const element = tabBar.getTab(tabId)
    if (!element) return
    element.classList.add('active')
    element.ariaSelected = 'true'
    element.tabIndex = 0
    if (!isClosedByClick) requestAnimationFrame(scrollToActiveTab)
  },

  createTab(tab: TabRecord): HTMLElement {
    const element = makeTabElement(tab)
    const close = () => events.emit('tab-closed', tab.id)
    element.querySelector('.tab-close-button')?.addEventListener('click', event => {
      event.stopPropagation()
      closeByClick(element, close)
    })
    element.addEventListener('click', () => {
      if (tab.id !== tabs.getSelected()) events.emit('tab-selected', tab.id)
    })
    element.addEventListener('auxclick', event => {
      if (event.button === 1 && !tabs.get(tab.id)?.pinned) close()
    })
    closeBySwipe(element, () => !tabs.get(tab.id)?.pinned, close)
    updateTabElement(element, tab)
    events.emit('tab-created', tab.id, element)
    return element
  },

  updateTab(tabId: string, element: HTMLElement | undefined = tabElementMap.get(tabId)): void {
    const tab = tabs.get(tabId)
    if (tab && element) updateTabElement(element, tab)
  },

  updateAll(): void {
    tabElementMap.clear()
    for (const tab of tabs.get()) tabElementMap.set(tab.id, tabBar.createTab(tab))
    containerInner.replaceChildren(...tabElementMap.values())
    const selected = tabs.getSelected()
    if (selected !== null) tabBar.setActiveTab(selected)
    tabBar.handleSizeChange()
  },

  addTab(tabId: string): void {
    const tab = tabs.get(tabId)
    if (!tab) return
    letWidthsGo()
    const element = tabBar.createTab(tab)
    containerInner.insertBefore(element, containerInner.children[tabs.getIndex(tabId)] ?? null)
    tabElementMap.set(tabId, element)
    tabBar.handleSizeChange()
  },

  removeTab(tabId: string): void {
    const element = tabBar.getTab(tabId)
    if (!element) return
    element.remove()
    tabElementMap.delete(tabId)
    tabBar.handleSizeChange()
  },

  handleDividerPreference(value: unknown): void {
    navBar.classList.toggle('show-dividers', value === true)
  },

  initializeTabDragging(): void {
    makeSortable(containerInner, element => {
      placeTab(element)
      // The press has taken the keyboard, and no click follows that would give it back.
      webviews.focus()
    })
  },

  handleSizeChange(): void {
    container.classList.toggle('compact-tabs', innerWidth / tabElementMap.size < COMPACT_BELOW)
  },

  initialize(): void {
    addEventListener('resize', () => {
      tabBar.handleSizeChange()
      scrollToActiveTab()
    })
    settings.listen('showDividerBetweenTabs', tabBar.handleDividerPreference)
    tabBar.initializeTabDragging()
    moveWithKeys(containerInner)
    scrollWithWheel(containerInner)
    navBar.addEventListener('mouseleave', () => {
      if (containerInner.classList.contains('keeps-widths')) requestAnimationFrame(scrollToActiveTab)
      letWidthsGo()
    })

    webviews.bindEvent('did-start-loading', tabId => showLoading(tabId, true))
    webviews.bindEvent('did-stop-loading', tabId => showLoading(tabId, false))
    tasks.on('tab-updated', (...[tabId, key]) => {
      if (REDRAWING_KEYS.has(key)) tabBar.updateTab(tabId)
    })
    neighbours.permissionRequests?.onChange(tabId => tabBar.updateTab(tabId))
  },
}

function showLoading(tabId: string, isLoading: boolean): void {
  // A page goes on loading behind another task, which has no element for it here.
  updateRecord(tabId, { loaded: !isLoading })
  const bar = tabBar.getTab(tabId)?.querySelector<HTMLElement>('.progress-bar')
  if (!bar) return
  progressBar.update(bar, isLoading ? 'start' : 'finish')
  if (!isLoading) tabBar.updateTab(tabId)
}

/** Brings the model into the order that the user has dragged the tabs to. */
function placeTab(element: HTMLElement): void {
  const { tab: tabId = '' } = element.dataset
  // The tab can have been closed, and the strip drawn anew, while it was in the air.
  if (tabBar.getTab(tabId) !== element) {
    element.remove()
    return
  }
  const next = element.nextElementSibling as HTMLElement | null
  const [tab] = tabs.splice(tabs.getIndex(tabId), 1)
  if (!tab) return
  tabs.splice(next ? tabs.getIndex(next.dataset.tab ?? '') : tabs.count(), 0, tab)
  if (tabs.normalizePinned()) tabBar.updateAll()
}
