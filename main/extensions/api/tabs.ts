import { clamp } from '../../../ext/clamp.ts'
import { addressFor } from '../../../ext/history/steps.ts'
import { isRecord } from '../../../messages/define.ts'
import { swallow } from '../../../platform/debug.ts'
import { textsOf } from '../../../platform/extensions/manifest.ts'
import { matches, wildcards } from '../../../platform/extensions/shared/matchPatterns.ts'
import type { NativeWindow } from '../../../platform/windows/nativeWindow.ts'
import { uiRequest } from '../../agent/uiRequest.ts'
import { neighbours } from '../../neighbours.ts'
import { stepBack, stepForward } from '../../tabs/historySteps.ts'
import { getTabIDFromWebContents, getView, loadInTab } from '../../tabs/viewManager.ts'
import { asRecord } from '../../util/json.ts'
import { mayClosePage } from '../../windows/unsavedWork.ts'
import { windows } from '../../windows/windows.ts'
import { CrxError } from '../extension.ts'
import { textOr } from '../manifest.ts'
import { canAccessPage, openableUrl } from './access.ts'
import { type Caller, inNamespace } from './caller.ts'
import { emitAll } from './events.ts'
import {
  describeTab,
  readOrder,
  selectedTab,
  type Tab,
  tabInfo,
  tabOrThrow,
  tabs,
  tabsOf,
} from './tabList.ts'
import { windowInfo, windowNamed } from './windowList.ts'

const COMPARED = [
  'active',
  'highlighted',
  'pinned',
  'audible',
  'discarded',
  'autoDiscardable',
  'status',
  'index',
  'groupId',
] as const
const NO_CAPTURE = "Either the '<all_urls>' or 'activeTab' permission is required."

/** Without an id it is the caller's own tab, else the selected one of its window. */
export function tabNamed({ tab, win }: Caller, id: unknown): Tab {
  if (id != null) return tabOrThrow(id)
  const own = tab ?? selectedTab(win)
  if (!own) throw new CrxError('No active tab.')
  return own
}

/** For methods whose first argument, an id, may be left out altogether. */
export const afterId = (first: unknown, second: unknown): [id: unknown, details: Record<string, unknown>] =>
  isRecord(first) ? [undefined, first] : [first, asRecord(second)]

/** The window says which tab it has made: any other that opens meanwhile is the user's. */
export async function openTab(win: NativeWindow, url: string): Promise<Tab> {
  const id = await uiRequest(win, 'new-tab', { url }).catch(swallow)
  const tab = tabs.get((id && getView(id)?.id) || 0)
  if (!tab) throw new CrxError('The browser did not open the tab.')
  return tab
}

async function ask(action: 'show-tab' | 'close-tab', { page, win }: Tab): Promise<void> {
  const id = getTabIDFromWebContents(page)
  const asked = win.isClosed ? windows.getCurrent() : win
  if (id !== undefined && asked) await uiRequest(asked, action, { id, inAnyTask: true }).catch(swallow)
}

const show = (tab: Tab) => (selectedTab(tab.win) === tab ? undefined : ask('show-tab', tab))

function fits(tab: ReturnType<typeof tabInfo>, query: Record<string, unknown>): boolean {
  const { muted, windowType, title, url } = query
  if (COMPARED.some(name => query[name] != null && query[name] !== tab[name])) return false
  if ((muted != null && muted !== tab.mutedInfo.muted) || (windowType != null && windowType !== 'normal'))
    return false
  if (
    title != null &&
    (tab.title === undefined || !new RegExp(`^${wildcards(String(title))}$`, 'is').test(tab.title))
  ) {
    return false
  }
  return url == null || matches(textsOf([url].flat()), tab.url ?? '')
}

async function query({ ext, win }: Caller, info: unknown) {
  const wanted = asRecord(info)
  const lastFocused = windows.getCurrent()
  const found = [...tabs.values()].filter(
    tab =>
      (wanted.currentWindow == null || wanted.currentWindow === (tab.win === win)) &&
      (wanted.lastFocusedWindow == null || wanted.lastFocusedWindow === (tab.win === lastFocused)) &&
      (wanted.windowId == null || tab.win === windowNamed(wanted.windowId, win)),
  )
  await Promise.all([...new Set(found.map(tab => tab.win))].map(readOrder))
  return found
    .filter(tab => tabs.has(tab.id))
    .map(tab => tabInfo(ext, tab))
    .filter(tab => fits(tab, wanted))
    .sort((a, b) => a.windowId - b.windowId || a.index - b.index)
}

async function create({ ext, win }: Caller, properties: unknown) {
  const { url, windowId, openerTabId } = asRecord(properties)
  const address = textOr(url, '') && openableUrl(ext, url as string)
  const target = windowNamed(windowId, win) ?? windows.getCurrent()
  if (!target) throw new CrxError('No browser window is open.')
  const tab = await openTab(target, address)
  if (openerTabId != null) tab.opener = Number(openerTabId)
  return describeTab(ext, tab)
}

async function update(caller: Caller, first: unknown, second: unknown) {
  const [id, { url, active, highlighted, muted }] = afterId(first, second)
  const tab = tabNamed(caller, id)
  if (typeof url === 'string') loadInTab(tab.page, openableUrl(caller.ext, url))
  if (active === true || highlighted === true) await show(tab)
  if (typeof muted === 'boolean') tab.page.setAudioMuted(muted)
  return describeTab(caller.ext, tab)
}

async function highlight({ win: own }: Caller, info: unknown) {
  const { tabs: named, windowId } = asRecord(info)
  const win = windowNamed(windowId, own)
  if (!win) return undefined
  await readOrder(win)
  const first = Number([named].flat()[0])
  const tab = tabsOf(win)[first] ?? tabs.get(first)
  if (tab) await show(tab)
  return windowInfo(win)
}

async function captureVisibleTab({ ext, win }: Caller, first: unknown, second: unknown) {
  const [windowId, { format, quality }] = afterId(first, second)
  const tab = selectedTab(windowNamed(windowId, win))
  if (!tab) throw new CrxError('No active tab to capture.')
  if (!canAccessPage(ext, tab.id, tab.page.url)) throw new CrxError(NO_CAPTURE)
  const png = await tab.page.capture()
  // The tab may have gone elsewhere meanwhile.
  if (!canAccessPage(ext, tab.id, tab.page.url)) throw new CrxError(NO_CAPTURE)
  if (!png) throw new CrxError('Failed to capture tab: view is invisible')
  if (format === 'png') return png
  const { default: sharp } = await import('sharp')
  const wanted = typeof quality === 'number' && quality !== 0 ? clamp(Math.round(quality), 1, 100) : 90
  const jpeg = await sharp(Buffer.from(png.split(',')[1]!, 'base64'))
    .jpeg({ quality: wanted })
    .toBuffer()
  return `data:image/jpeg;base64,${jpeg.toString('base64')}`
}

const ZOOM_SETTINGS = { mode: 'automatic', scope: 'per-origin', defaultZoomFactor: 1 }

function setZoom(caller: Caller, ...args: unknown[]): void {
  const tab = tabNamed(caller, args.length > 1 ? args[0] : undefined)
  const [oldZoomFactor, newZoomFactor] = [tab.page.zoomFactor, Number(args.at(-1)) || 1]
  if (newZoomFactor < 0.25 || newZoomFactor > 5) throw new CrxError('Zoom value is out of range.')
  tab.page.zoomFactor = newZoomFactor
  neighbours.corvSiteZoom?.remember(tab.page)
  emitAll('tabs.onZoomChange', { tabId: tab.id, oldZoomFactor, newZoomFactor, zoomSettings: ZOOM_SETTINGS })
}

export const tabMethods = inNamespace('tabs', {
  query,
  create,
  update,
  highlight,
  captureVisibleTab,
  setZoom,
  get: ({ ext }, id) => describeTab(ext, tabOrThrow(id)),
  getCurrent: ({ ext, tab }) => tab && describeTab(ext, tab),
  duplicate(caller, id) {
    const { page, win } = tabOrThrow(id)
    return create(caller, { url: addressFor(page.url), windowId: win.id })
  },
  async remove(_, ids) {
    for (const id of [ids].flat()) {
      const tab = tabOrThrow(id)
      if (await mayClosePage(tab.page, tab.win, { show: async () => show(tab) })) await ask('close-tab', tab)
      if (tabs.has(Number(id))) throw new CrxError('Tabs cannot be edited right now.')
    }
  },
  reload(caller, first, second) {
    const [id, { bypassCache }] = afterId(first, second)
    const { page } = tabNamed(caller, id)
    ;(bypassCache === true ? page.reloadIgnoringCache() : page.reload()).catch(swallow)
  },
  goBack: (caller, id) => stepBack(tabNamed(caller, id).page),
  goForward: (caller, id) => stepForward(tabNamed(caller, id).page),
  async move({ ext }, ids) {
    const named = await Promise.all([ids].flat().map(id => describeTab(ext, tabOrThrow(id))))
    return Array.isArray(ids) ? named : named[0]
  },
  detectLanguage: () => 'und',
  discard() {
    throw new CrxError('Discarding tabs is not supported in Corvella.')
  },
  getZoom: (caller, id) => tabNamed(caller, id).page.zoomFactor,
  getZoomSettings: (caller, id) => tabNamed(caller, id) && ZOOM_SETTINGS,
})
