import { randomBytes } from 'node:crypto'
import { cleanWords } from '../../ext/cleanText.ts'
import type { AppAnswer, AppRefusal, InstallOptions, InstallPreview } from '../../messages/apps.ts'
import { TAB_PARTITION } from '../../messages/tabs/pages.ts'
import { swallow } from '../../platform/debug.ts'
import type { PageView } from '../../platform/pages/pageView.ts'
import { refuse } from '../util/answers.ts'
import { type Detection, detect } from './detect.ts'
import { canShortcut, makeShortcut, removeShortcut, type ShortcutKind } from './shortcuts.ts'
import { type AppStore, type InstalledApp, isSameApp, MAX_NAME, pngAddress } from './store.ts'
import { scopeLabelOf } from './values.ts'

const MAX_APPS = 200
const MAX_PENDING = 8
const PENDING_MS = 15 * 60_000

const SHORTCUT_NAMES: Record<ShortcutKind, string> = { desktop: 'desktop', startMenu: 'Start menu' }

/** What the user was shown, by the token that installs it. The oldest comes first. */
const pending = new Map<string, Detection & { expires: number }>()

function sweepPending(): void {
  for (const [token, { expires }] of pending) if (expires < Date.now()) pending.delete(token)
  for (const token of [...pending.keys()].slice(0, -MAX_PENDING)) pending.delete(token)
}

/** Reads a tab's site and shows what app it would make. */
export async function prepare(
  store: AppStore,
  page: PageView,
  isGuest: boolean,
): Promise<AppAnswer<InstallPreview>> {
  if (page.partition !== TAB_PARTITION) return refuse('Apps cannot be installed from a private tab.')
  if (isGuest) return refuse('Apps cannot be installed in a guest window.')
  const found = await detect(page)
  if (!found.ok) return found
  sweepPending()
  const token = randomBytes(16).toString('hex')
  pending.set(token, { ...found, expires: Date.now() + PENDING_MS })
  const { name, fromManifest, manifestError, startUrl, themeColor, scope, png } = found
  return {
    ok: true,
    token,
    name,
    fromManifest,
    manifestError,
    startUrl,
    themeColor,
    scopeLabel: scopeLabelOf(scope),
    icon: png ? pngAddress(png) : null,
    installedId: store.list().find(app => isSameApp(app, found))?.id ?? null,
    canShortcut: canShortcut(),
  }
}

function newId(store: AppStore): string {
  const id = randomBytes(8).toString('hex')
  return store.find(id) ? newId(store) : id
}

/** Gives the warnings for those that could not be made. */
async function makeShortcuts(store: AppStore, app: InstalledApp, options: InstallOptions): Promise<string[]> {
  const warnings: string[] = []
  for (const kind of ['desktop', 'startMenu'] as const) {
    if (!options[kind] || !canShortcut()) continue
    const failure = `Could not create the ${SHORTCUT_NAMES[kind]} shortcut`
    try {
      const path = await makeShortcut(store, app, kind)
      if (path) app.shortcuts.push(path)
      else warnings.push(`${failure}.`)
    } catch (error) {
      warnings.push(`${failure}: ${(error as Error).message}`)
    }
  }
  return warnings
}

/** Takes away what lies outside the list. Gives how many shortcuts had to stay. */
async function removeFiles(store: AppStore, app: InstalledApp): Promise<number> {
  const removed = await Promise.all(app.shortcuts.map(path => removeShortcut(app, path)))
  store.removeIcons(app.id)
  return removed.filter(isGone => !isGone).length
}

/** Turns the site that the token stands for into an app. */
export async function install(
  store: AppStore,
  token: string,
  options: InstallOptions,
): Promise<{ ok: true; app: InstalledApp; warnings: string[] } | AppRefusal> {
  sweepPending()
  const found = pending.get(token)
  pending.delete(token)
  if (!found) return refuse('This install form has expired. Open it again.')
  const name = cleanWords(options.name, MAX_NAME)
  if (!name) return refuse('Give the app a name.')
  if (store.list().length >= MAX_APPS)
    return refuse(`You have ${MAX_APPS} apps installed. Uninstall one first.`)
  const same = store.list().find(app => isSameApp(app, found))
  if (same) return { ...refuse('This app is already installed.'), id: same.id }

  const { startUrl, scope, themeColor, backgroundColor, display, manifestUrl, fromManifest, png } = found
  const app: InstalledApp = {
    id: newId(store),
    name,
    startUrl,
    scope,
    themeColor,
    backgroundColor,
    display,
    manifestUrl,
    fromManifest,
    icon: png !== undefined,
    shortcuts: [],
    installedAt: Date.now(),
    bounds: null,
  }
  let warnings: string[] = []
  try {
    await store.add(app, async () => {
      if (png) await store.writeIcon(app.id, 'png', png)
      warnings = await makeShortcuts(store, app, options)
    })
    return { ok: true, app, warnings }
  } catch (error) {
    await removeFiles(store, app).catch(swallow)
    throw error
  }
}

/** The site's data stays: it belongs to the tabs as well. */
export async function uninstall(store: AppStore, app: InstalledApp): Promise<number> {
  await store.remove(app)
  return removeFiles(store, app)
}
