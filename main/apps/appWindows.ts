import { styleOf } from '../../ext/appearance/styles.ts'
import type { AppLook, AppWindowStart } from '../../messages/appWindow.ts'
import { swallow } from '../../platform/debug.ts'
import { platform } from '../../platform/index.ts'
import type { PageView } from '../../platform/pages/pageView.ts'
import type { NewWindowRequest, PermissionRequest } from '../../platform/pages/questions.ts'
import { handle } from '../../platform/router.ts'
import { windowManager } from '../../platform/services/windowManager.ts'
import type { NativeWindow } from '../../platform/windows/nativeWindow.ts'
import { filterPopups } from '../filtering/index.ts'
import { corvProfiles } from '../profiles/profiles.ts'
import { settings } from '../settings/settings.ts'
import { sitePermissions } from '../sites/permissions.ts'
import { afterLastWindow, onQuit } from '../startup/quit.ts'
import { runsPageScripts } from '../tabs/viewManager.ts'
import { mayBeFirst, relayNativeState } from '../windows/createWindow.ts'
import { surroundings } from '../windows/windowStart.ts'
import { sendToAllWindows, windows } from '../windows/windows.ts'
import { AppWindow, WEB_BACKGROUND } from './appWindow.ts'
import { toPixels } from './icons.ts'
import { openInBrowser } from './openInBrowser.ts'
import { hearPage as hear } from './pageMessages.ts'
import { appUserModelId } from './shortcuts.ts'
import { type AppStore, type InstalledApp, pngAddress } from './store.ts'
import { inScope } from './values.ts'

const TASK_BAR_ICON = 128

/** Every window of an installed app, in the order of opening. */
const open: AppWindow[] = []
let store: AppStore

/** The engine takes the choice at its start. */
const overlay = settings.get('useSeparateTitlebar') !== true && process.platform !== 'darwin'

export const windowCount = (): number => open.length
export const isOpen = (id: string): boolean => open.some(({ app }) => app.id === id)

const windowWith = (page: PageView) => open.find(({ pages }) => pages.some(each => each.page === page))
const windowAt = (window: NativeWindow) => open.find(each => each.window === window)

const appPageOf = (page: PageView) => windowWith(page)?.pages.find(each => each.page === page)

export const windowOf = (page: PageView): NativeWindow | undefined => windowWith(page)?.window

async function look(): Promise<AppLook> {
  const profile = await corvProfiles.getLook()
  return {
    dark: settings.get('darkThemeIsActive') === true,
    style: styleOf(settings.get('corvStyle')).id,
    profileColor: profile?.color ?? null,
  }
}

async function startRecord(app: InstalledApp): Promise<AppWindowStart> {
  const icon = store.readIcon(app)
  // The app's page loads at once, and must not go past the proxy.
  const [shownLook] = await Promise.all([look(), platform.helper.proxyInForce()])
  return {
    ...surroundings(),
    name: app.name,
    icon: icon ? pngAddress(icon) : null,
    themeColor: app.themeColor,
    background: app.backgroundColor ?? app.themeColor ?? WEB_BACKGROUND,
    overlay,
    look: shownLook,
  }
}

/** In the task bar the app stands under its own name and picture. */
async function showIdentity(app: InstalledApp, window: NativeWindow): Promise<void> {
  const png = store.readIcon(app)
  const icon = png && { side: TASK_BAR_ICON, pixels: await toPixels(png, TASK_BAR_ICON) }
  await windowManager.setIdentity(window, appUserModelId(app.id), icon)
}

/** Opens one more window of an app, at its first page or at another of its pages. */
export function openApp(app: InstalledApp, url = app.startUrl): NativeWindow {
  const opened = new AppWindow({
    app,
    url: inScope(url, app.scope) ? url : app.startUrl,
    openWindows: open.length,
    startRecord: () => startRecord(app),
  })
  const { window } = opened
  open.push(opened)
  mayBeFirst(window)
  relayNativeState(window)
  window.onClose(() => store.setBounds(app.id, opened.bounds))
  window.once('closed', () => {
    open.splice(open.indexOf(opened), 1)
    sendToAllWindows('appsChanged')
    if (open.length === 0 && windows.count() === 0) afterLastWindow()
  })
  sendToAllWindows('appsChanged')
  // Again when the engine was started anew.
  window.on('loaded', () => showIdentity(app, window).catch(swallow))
  return window
}

export async function closeWindowsOf(id: string): Promise<void> {
  await Promise.all(open.filter(({ app }) => app.id === id).map(({ window }) => window.close()))
}

/** How long a window takes from the form that it is for. */
const FORM_LIMIT = 3000
const formsSent = new WeakMap<PageView, number>()

function isForForm(page: PageView): boolean {
  const sent = formsSent.get(page) ?? Number.NEGATIVE_INFINITY
  formsSent.delete(page)
  return performance.now() - sent < FORM_LIMIT
}

const isNamed = (url: string) => url !== '' && url !== 'about:blank'

/**
 * Links lead to a window or a tab of their own. What a script opens stays above the page that it belongs to, and so does
 * the answer to a form: only the page's own request carries what the form has sent.
 */
function decideNewWindow(opener: AppWindow, page: PageView, request: NewWindowRequest): void {
  const { url, hasFeatures } = request
  const { app } = opener
  if (isNamed(url) && !/^https?:/i.test(url)) return
  if (url && !filterPopups(url, page)) return
  if (!store.find(app.id)) return
  const isOfApp = inScope(url, app.scope)
  const isLink = isNamed(url) && !hasFeatures
  if (!isLink && sitePermissions.popupBlocked(page)) return
  if (!isLink || isForForm(page)) opener.openPopup(request, isOfApp ? app.scope : undefined)
  else if (isOfApp) openApp(app, url)
  else openInBrowser(url)
}

export function openNewWindow(page: PageView, request: NewWindowRequest): boolean {
  const opener = windowWith(page)
  if (opener) decideNewWindow(opener, page, request)
  return opener !== undefined
}

export function hearPage(page: PageView, name: string, data: unknown): void {
  const [window, appPage] = [windowOf(page), appPageOf(page)]
  if (window && appPage) hear(window, appPage, name, data)
}

export function askPermission(
  page: PageView,
  request: PermissionRequest,
  answer: (isAllowed: boolean) => void,
  isCovered: boolean,
): boolean {
  const asker = appPageOf(page)
  asker?.permissions.ask(request, answer, isCovered)
  return asker !== undefined
}

async function pushLook(): Promise<void> {
  if (open.length === 0) return
  const changed = await look()
  for (const { window } of open) window.send('appshell:look', changed)
}

/** Called once, before the first window opens. */
export function initialize(apps: AppStore): void {
  store = apps
  handle('appshell:action', ({ page, action }, window) => windowAt(window)?.act(page, action))
  handle('appshell:permission', ({ id, allow }, window) => windowAt(window)?.answerPermission(id, allow))
  handle('app-link-left', (url, { page, frameId }) => {
    if (frameId === page.documentId) appPageOf(page)?.leadOut(url)
  })
  handle('app-form-sent', (_, { page }) => void formsSent.set(page, performance.now()))
  settings.listen('darkThemeIsActive', pushLook)
  settings.listen('corvStyle', pushLook)
  settings.listen('filtering', () => {
    for (const { page } of open.flatMap(({ pages }) => pages)) page.setRunsScripts(runsPageScripts())
  })
  onQuit(async () => void (await Promise.all(open.map(({ window }) => window.close()))))
}
