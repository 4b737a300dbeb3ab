import type { InstallOptions } from '../../messages/apps.ts'
import { isRecord } from '../../messages/define.ts'
import { TAB_PARTITION } from '../../messages/tabs/pages.ts'
import { swallow } from '../../platform/debug.ts'
import type { NativeWindow } from '../../platform/windows/nativeWindow.ts'
import { neighbours } from '../neighbours.ts'
import { getView } from '../tabs/viewManager.ts'
import { answerAll, refuse } from '../util/answers.ts'
import { corvProfile, userDataPath } from '../util/program.ts'
import { sendToAllWindows } from '../windows/windows.ts'
import { canShortcut } from './shortcuts.ts'
import { type AppStore, type InstalledApp, openAppStore } from './store.ts'
import { ID_RE, TOKEN_RE, webUrl } from './values.ts'

type AppWindows = typeof import('./appWindows.ts')

const MAX_NAME_SENT = 200
const NOT_INSTALLED = 'That app is not installed.'

let openedStore: AppStore | undefined
/** From the first window of an app on. */
let appWindows: AppWindows | undefined

const store = (): AppStore => {
  openedStore ??= openAppStore(userDataPath)
  return openedStore
}

async function openApp(app: InstalledApp, url?: string): Promise<NativeWindow> {
  const loaded = await import('./appWindows.ts')
  if (!appWindows) loaded.initialize(store())
  appWindows = loaded
  return loaded.openApp(app, url)
}

const publicEntry = (app: InstalledApp) => store().publicEntry(app, appWindows?.isOpen(app.id) ?? false)

const isId = (id: unknown) => typeof id === 'string' && ID_RE.test(id)

/** The app that a command line names, such as that of a shortcut. */
const argvAppId = (args: readonly string[]): string | undefined =>
  args.find(arg => /^--app-id=[\da-f]{16}$/.test(arg))?.slice('--app-id='.length)

async function openFromArgv(args: readonly string[]): Promise<NativeWindow | undefined> {
  const id = argvAppId(args)
  const app = id === undefined ? undefined : store().find(id)
  return app && openApp(app)
}

async function check(tabId: string) {
  const page = getView(tabId)
  const url = webUrl(page?.url)
  if (!page || !url) return { ok: true as const, web: false as const }
  const isPrivate = page.partition !== TAB_PARTITION
  const app = isPrivate ? undefined : store().appForUrl(url)
  const hasManifest = async () =>
    (await (await import('./pageScript.ts')).askPage(page, 'hasManifest')) === true
  return {
    ok: true as const,
    web: true as const,
    url,
    private: isPrivate,
    manifest: !isPrivate && !app && (await hasManifest()),
    installedId: app?.id ?? null,
    installedName: app?.name ?? null,
  }
}

async function prepare(tabId: string) {
  const page = getView(tabId)
  if (!page) return refuse('This tab has no page loaded.')
  return (await import('./install.ts')).prepare(store(), page, corvProfile.isGuest)
}

const isChoice = (value: unknown) => value === undefined || typeof value === 'boolean'

async function install({ token, options }: { token: string; options: InstallOptions }) {
  if (typeof token !== 'string' || !TOKEN_RE.test(token)) return refuse('bad token')
  if (!isRecord(options)) return refuse('bad options')
  const { name, desktop, startMenu, open = true } = options as InstallOptions
  if (typeof name !== 'string' || name.length > MAX_NAME_SENT) return refuse('bad name')
  if (![desktop, startMenu, open].every(isChoice)) return refuse('bad option')
  const result = await (await import('./install.ts')).install(store(), token, { name, desktop, startMenu })
  if (!result.ok) return result
  sendToAllWindows('appsChanged')
  // The site is installed, whatever becomes of its window.
  if (open) await openApp(result.app).catch(swallow)
  return { ...result, app: publicEntry(result.app) }
}

async function open(id: string) {
  if (!isId(id)) return refuse('bad id')
  const app = store().find(id)
  if (!app) return refuse(NOT_INSTALLED)
  await openApp(app)
  return { ok: true as const }
}

async function openFromTab(tabId: string) {
  const page = getView(tabId)
  if (!page) return refuse('This tab has no page loaded.')
  const app = store().appForUrl(page.url)
  if (!app) return refuse('No installed app opens this page.')
  await openApp(app, webUrl(page.url) ?? undefined)
  return { ok: true as const, id: app.id }
}

async function uninstall(id: string) {
  if (!isId(id)) return refuse('bad id')
  const app = store().find(id)
  if (!app) return refuse(NOT_INSTALLED)
  const shortcutsLeft = await (await import('./install.ts')).uninstall(store(), app)
  await appWindows?.closeWindowsOf(id)
  sendToAllWindows('appsChanged')
  return { ok: true as const, shortcutsLeft }
}

/** Sites that open in windows of their own. What it takes to install or run one is loaded with the first. */
export function initialize(): void {
  answerAll('apps', {
    'apps:check': check,
    'apps:prepare': prepare,
    'apps:install': install,
    'apps:list': () => ({ ok: true, apps: store().list().map(publicEntry), canShortcut: canShortcut() }),
    'apps:open': open,
    'apps:openFromTab': openFromTab,
    'apps:uninstall': uninstall,
  })

  neighbours.corvApps = {
    openFromArgv,
    windowCount: () => appWindows?.windowCount() ?? 0,
    windowOf: page => appWindows?.windowOf(page),
    openNewWindow: (page, request) => appWindows?.openNewWindow(page, request) ?? false,
    hearPage: (page, ...rest) => appWindows?.hearPage(page, ...rest),
    askPermission: (page, ...rest) => appWindows?.askPermission(page, ...rest) ?? false,
  }
}
