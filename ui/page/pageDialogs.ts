import type { PageDialogAnswer, PageDialogRequest } from '../../messages/page/pageDialogs.ts'
import type { ViewBounds } from '../../messages/tabs/pages.ts'
import { ignoreTyping } from '../elements/ignoreTyping.ts'
import { focusPageDialog, showPageDialog } from '../elements/pageDialog.ts'
import { FOCUS_SETTLES } from '../elements/topLayer.ts'
import { tabBar } from '../navbar/tabBar.ts'
import { browserUI } from '../tabs/browserUI.ts'
import { ipc } from '../util/ipc.ts'
import { webviews } from '../webviews/webviews.ts'

/** Whoever has just sent a message may go on with the next one. */
const TYPING_IS_OVER = 1000

/** The layer of each question, by its number. A page can ask while the browser itself asks about it. */
const areas = new Map<number, { tabId: string; area: HTMLElement }>()

/** The other pane of a split view. */
let beside: { tabId: string; bounds: ViewBounds } | undefined
/** The question that was last given the keyboard. */
let inFront: HTMLElement | undefined
/** The field with the user's last key, and when that was. */
let lastKey: { field?: EventTarget | null; time: number } = { time: 0 }
/** The pane from which the user came to answer the other one's question. */
let cameFrom: string | null = null

function boundsOf(tabId: string): ViewBounds | undefined {
  if (webviews.placeholderRequests.length > 0) return undefined
  if (tabId === webviews.selectedId) return webviews.getViewBounds()
  return tabId === beside?.tabId ? beside.bounds : undefined
}

const areaOver = (tabId: string | null): HTMLElement | undefined =>
  [...areas.values()].findLast(each => each.tabId === tabId)?.area

/** The rest of what the user is typing must not answer the question. Only a box that is always there can stand idle. */
function isInUse(field: HTMLElement): boolean {
  const isTyping = lastKey.field === field && performance.now() - lastKey.time < TYPING_IS_OVER
  return isTyping || !(field instanceof HTMLTextAreaElement) || field.value !== ''
}

/** What the user has opened over the page keeps the keyboard. As it closes, the question gets it in the page's place. */
const isPanelInUse = () =>
  document.activeElement?.closest('dialog:modal, .menu-layer, .popover') instanceof Element

function place(): void {
  for (const { tabId, area } of areas.values()) {
    const bounds = boundsOf(tabId)
    area.hidden = !bounds
    if (!bounds) continue
    area.style.cssText = `left:${bounds.x}px;top:${bounds.y}px;width:${bounds.width}px;height:${bounds.height}px`
  }
  const before = inFront
  const selected = areaOver(webviews.selectedId)
  inFront = selected?.hidden ? undefined : selected
  if (!inFront || inFront === before || isPanelInUse()) return
  const field = webviews.typingField()
  if (field ? isInUse(field) : webviews.isKeyboardKept()) return
  // They may begin to write just now.
  if (field) ignoreTyping(inFront, true)
  focusPageDialog(inFront)
}

function layArea({ id, tabId }: PageDialogRequest): HTMLElement {
  const area = document.createElement('div')
  area.className = 'page-dialog-area'
  area.hidden = true
  area.addEventListener('pointerdown', ({ target }) => {
    if (tabId === webviews.selectedId) return
    cameFrom = target === area ? null : webviews.selectedId
    // As a press in the pane's page would.
    browserUI.switchToTab(tabId)
  })
  // A press beside the question leaves the keyboard with it.
  area.addEventListener('mousedown', event => event.target === area && event.preventDefault())
  document.body.append(area)
  areas.set(id, { tabId, area })
  webviews.waitingTabs.set(tabId, () => {
    const latest = areaOver(tabId)
    if (latest) focusPageDialog(latest)
  })
  tabBar.updateTab(tabId)
  return area
}

async function show(request: PageDialogRequest): Promise<PageDialogAnswer> {
  const { id, tabId } = request
  const typedIn = webviews.typingField()
  const host = layArea(request)
  const answered = showPageDialog(host, request)
  place()
  const answer = await answered
  host.remove()
  areas.delete(id)
  const pane = cameFrom
  cameFrom = null
  // The page may have the next question already.
  if (areaOver(tabId)) {
    place()
    return answer
  }
  webviews.waitingTabs.delete(tabId)
  tabBar.updateTab(tabId)
  if (tabId !== webviews.selectedId) return answer
  if (pane !== null && pane === beside?.tabId) {
    browserUI.switchToTab(pane)
    return answer
  }
  const caretHolder = webviews.typingField() ?? typedIn
  if (caretHolder?.checkVisibility()) caretHolder.focus()
  else webviews.focus()
  return answer
}

/** A page that asks something waits in its own tab; all others go on. */
export const pageDialogs = {
  initialize(): void {
    ipc.handle('showPageDialog', show)
    webviews.bindEvent('view-shown', place)
    webviews.bindEvent('view-hidden', place)
    webviews.bindEvent('view-beside', (tabId, bounds) => {
      const before = JSON.stringify(beside)
      beside = bounds && { tabId, bounds }
      // Asking for the selected page's bounds places the one beside it anew.
      if (JSON.stringify(beside) !== before) place()
    })
    addEventListener('resize', place)
    addEventListener(
      'keydown',
      ({ target, timeStamp }) => {
        lastKey = { field: target, time: timeStamp }
      },
      true,
    )
    const takeFromPage = () => {
      if (inFront?.isConnected && !beside && webviews.isPage(document.activeElement)) focusPageDialog(inFront)
    }
    // What closes in front of a page gives the keyboard back to it, also if the page has asked something meanwhile.
    addEventListener('focusin', takeFromPage)
    // A page that is just getting the keyboard as it asks gets it all the same, and only the window's loss tells so.
    addEventListener('blur', () => setTimeout(takeFromPage, FOCUS_SETTLES))
    webviews.onPageAreaChange(place)
    ipc.on('endPageDialog', id => areas.get(id)?.area.querySelector('dialog')?.close())
  },
}
