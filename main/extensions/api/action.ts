import { isRecord } from '../../../messages/define.ts'
import type { NativeWindow } from '../../../platform/windows/nativeWindow.ts'
import { asRecord } from '../../util/json.ts'
import { outwaitTyping } from '../../windows/attention.ts'
import { CrxError, type Extension, extensions, perExtension } from '../extension.ts'
import { actionOf, textOr } from '../manifest.ts'
import { changed } from '../records.ts'
import { openPopup } from '../surfaces.ts'
import { grantActiveTab } from './access.ts'
import { inNamespace, type Methods } from './caller.ts'
import { colorArray } from './colors.ts'
import { deliver } from './events.ts'
import { describeTab, selectedTab, type Tab, tabOrThrow } from './tabList.ts'
import { windowNamed } from './windowList.ts'

/** What an extension has set for its button. A value that is absent for a tab lets that of all tabs through. */
export interface ActionState {
  title?: string
  text?: string
  color?: unknown
  textColor?: unknown
  /** Empty for none. */
  popup?: string
  icon?: { imageData?: unknown; path?: unknown } | null
  enabled?: boolean
}

const ALL_TABS = -1

const valuesOf = perExtension(() => new Map<number, ActionState>())

export function actionState(ext: Extension, tabId: unknown): ActionState {
  const values = valuesOf(ext)
  return { ...values.get(ALL_TABS), ...(tabId != null && values.get(Number(tabId))) }
}

export function forgetTabValues(tabId: number): void {
  for (const ext of extensions.values()) if (valuesOf(ext).delete(tabId)) changed()
}

function set<Key extends keyof ActionState>(
  ext: Extension,
  tabId: unknown,
  key: Key,
  value: ActionState[Key],
): void {
  const id = tabId == null ? ALL_TABS : tabOrThrow(tabId).id
  const values = valuesOf(ext).get(id) ?? {}
  valuesOf(ext).set(id, values)
  if (value === undefined) delete values[key]
  else values[key] = value
  changed()
}

export const popupOf = (ext: Extension, tabId: unknown): string =>
  actionState(ext, tabId).popup ?? textOr(actionOf(ext.manifest)?.default_popup, '')

export const titleOf = (ext: Extension, tabId: unknown): string =>
  actionState(ext, tabId).title ?? textOr(actionOf(ext.manifest)?.default_title, ext.name)

/** The tab is opened to the extension first, so that its popup or listener finds the access there. */
export async function activateClick(ext: Extension, tab: Tab | undefined, win: NativeWindow): Promise<void> {
  if (tab) grantActiveTab(ext, tab.id)
  const popup = popupOf(ext, tab?.id)
  if (popup) return openPopup(win, ext, popup)
  const name = ext.isOld ? 'browserAction.onClicked' : 'action.onClicked'
  deliver(ext, name, tab ? await describeTab(ext, tab) : null, { button: 0, modifiers: [] })
}

const fromRoot = (ext: Extension, path: string) =>
  (path.startsWith(ext.url) ? path.slice(ext.url.length) : path).replace(/^\/+/, '')

/** An icon's path is meant from the page or worker that names it. */
function iconPaths(path: unknown, from: string): unknown {
  if (isRecord(path))
    return Object.fromEntries(Object.entries(path).map(([size, each]) => [size, iconPaths(each, from)]))
  return typeof path === 'string' && path.startsWith('.') && URL.canParse(path, from)
    ? new URL(path, from).href
    : path
}

const setter =
  (
    key: keyof ActionState,
    read: (details: Record<string, unknown>, ext: Extension) => unknown,
  ): Methods[string] =>
  ({ ext }, details) =>
    set(ext, asRecord(details).tabId, key, read(asRecord(details), ext))

const getter =
  (read: (ext: Extension, tabId: unknown) => unknown): Methods[string] =>
  ({ ext }, details) =>
    read(ext, asRecord(details).tabId)

const textIfAny = (value: unknown) => (value == null ? undefined : String(value))

const methods: Methods = {
  setTitle: setter('title', ({ title }) => textIfAny(title)),
  getTitle: getter(titleOf),
  setBadgeText: setter('text', ({ text }) => textIfAny(text)),
  getBadgeText: getter((ext, tabId) => actionState(ext, tabId).text ?? ''),
  setBadgeBackgroundColor: setter('color', ({ color }) => color),
  getBadgeBackgroundColor: getter((ext, tabId) => colorArray(actionState(ext, tabId).color)),
  setBadgeTextColor: setter('textColor', ({ color }) => color),
  getBadgeTextColor: getter((ext, tabId) => colorArray(actionState(ext, tabId).textColor ?? '#fff')),
  setPopup: setter('popup', ({ popup }, ext) =>
    typeof popup === 'string' ? popup && fromRoot(ext, ext.addressOf(fromRoot(ext, popup))) : undefined,
  ),
  getPopup: getter((ext, tabId) => popupOf(ext, tabId) && ext.addressOf(popupOf(ext, tabId))),
  setIcon({ ext, line }, details) {
    const { tabId, imageData, path } = asRecord(details)
    set(ext, tabId, 'icon', imageData ? { imageData } : path ? { path: iconPaths(path, line.url) } : null)
  },
  enable: ({ ext }, tabId) => set(ext, tabId, 'enabled', true),
  disable: ({ ext }, tabId) => set(ext, tabId, 'enabled', false),
  isEnabled: ({ ext }, tabId) => actionState(ext, tabId).enabled !== false,
  getUserSettings: () => ({ isOnToolbar: true }),
  async openPopup({ ext, win: own }, options) {
    const win = windowNamed(asRecord(options).windowId, own)
    if (!win) throw new CrxError('No window to open the popup in.')
    const popup = popupOf(ext, selectedTab(win)?.id)
    if (!popup) throw new CrxError('The extension has no popup.')
    await outwaitTyping(win)
    return openPopup(win, ext, popup)
  },
}

export const actionMethods = { ...inNamespace('action', methods), ...inNamespace('browserAction', methods) }
