import { readFileSync, rmSync } from 'node:fs'
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { cleanWords } from '../../ext/cleanText.ts'
import type { PublicApp } from '../../messages/apps.ts'
import { isRecord } from '../../messages/define.ts'
import { openStore, type Store } from '../util/store.ts'
import type { SavedBounds } from '../windows/windowBounds.ts'
import { hexColor, ID_RE, inScope, scopeLabelOf, webUrl } from './values.ts'

/** A site that is installed as an app, as the profile's file keeps it. */
export interface InstalledApp {
  id: string
  name: string
  /** The page that the app opens first. */
  startUrl: string
  /** Every address that begins like this one belongs to the app. */
  scope: string
  themeColor: string | null
  backgroundColor: string | null
  display: string
  manifestUrl: string | null
  fromManifest: boolean
  /** It has a picture in the folder of icons. */
  icon: boolean
  /** The paths of the shortcuts that were made for it. */
  shortcuts: string[]
  installedAt: number
  /** Where its last window stood when it closed. */
  bounds: SavedBounds | null
}

interface Stored {
  version: 1
  apps: InstalledApp[]
}

export const MAX_NAME = 60
const MAX_SHORTCUTS = 4

function cleanBounds(stored: unknown): SavedBounds | null {
  if (!isRecord(stored)) return null
  const place = [stored.x, stored.y, stored.width, stored.height]
  if (!place.every(Number.isFinite)) return null
  const [x, y, width, height] = place.map(Number).map(Math.round) as [number, number, number, number]
  return { x, y, width, height, maximized: stored.maximized === true }
}

function cleanEntry(stored: unknown): InstalledApp | undefined {
  if (!isRecord(stored) || typeof stored.id !== 'string' || !ID_RE.test(stored.id)) return undefined
  const startUrl = webUrl(stored.startUrl)
  const scope = webUrl(stored.scope)
  const name = cleanWords(stored.name, MAX_NAME)
  if (!startUrl || !scope || !name || !inScope(startUrl, scope)) return undefined
  return {
    id: stored.id,
    name,
    startUrl,
    scope,
    themeColor: hexColor(stored.themeColor),
    backgroundColor: hexColor(stored.backgroundColor),
    display: typeof stored.display === 'string' ? cleanWords(stored.display, 20) : 'standalone',
    manifestUrl: webUrl(stored.manifestUrl),
    fromManifest: Boolean(stored.fromManifest),
    icon: Boolean(stored.icon),
    shortcuts: (Array.isArray(stored.shortcuts) ? stored.shortcuts : [])
      .filter(path => typeof path === 'string' && /\.lnk$/i.test(path))
      .slice(0, MAX_SHORTCUTS),
    installedAt: Number.isFinite(stored.installedAt) ? Number(stored.installedAt) : Date.now(),
    bounds: cleanBounds(stored.bounds),
  }
}

function read(stored: unknown): Stored | undefined {
  if (!isRecord(stored) || !Array.isArray(stored.apps)) return undefined
  const apps = new Map<string, InstalledApp>()
  for (const each of stored.apps) {
    const app = cleanEntry(each)
    if (app && !apps.has(app.id)) apps.set(app.id, app)
  }
  return { version: 1, apps: [...apps.values()] }
}

export type AppStore = ReturnType<typeof openAppStore>

/** The installed apps of a profile, with their icons. */
export function openAppStore(userDataPath: string) {
  const icons = join(userDataPath, 'appIcons')
  const store: Store<Stored> = openStore<Stored>({
    file: join(userDataPath, 'installedApps.json'),
    read,
    empty: () => ({ version: 1, apps: [] }),
    indent: 2,
    onError: error => console.warn('[apps] could not save:', error.message),
  })
  const { apps } = store.value

  const iconPath = (id: string): string => join(icons, `${id}.png`)

  function readIcon(app: InstalledApp): Buffer | undefined {
    if (!app.icon) return undefined
    try {
      return readFileSync(iconPath(app.id))
    } catch {
      return undefined
    }
  }

  return {
    list: (): readonly InstalledApp[] => apps,
    find: (id: string): InstalledApp | undefined => apps.find(app => app.id === id),

    /** The app that an address belongs to. Of apps inside one another it is the innermost. */
    appForUrl: (address: string): InstalledApp | undefined =>
      apps
        .filter(({ scope }) => inScope(address, scope))
        .reduce<InstalledApp | undefined>(
          (best, app) => (best && best.scope.length >= app.scope.length ? best : app),
          undefined,
        ),

    readIcon,

    publicEntry(app: InstalledApp, isOpen: boolean): PublicApp {
      const { id, name, startUrl, scope, themeColor, installedAt, shortcuts } = app
      const icon = readIcon(app)
      return {
        id,
        name,
        startUrl,
        scope,
        themeColor,
        installedAt,
        host: new URL(scope).host,
        scopeLabel: scopeLabelOf(scope),
        icon: icon ? pngAddress(icon) : null,
        shortcuts: shortcuts.length,
        open: isOpen,
      }
    },

    /** The folder of the icons, in which shortcuts have theirs too. */
    async writeIcon(id: string, extension: 'png' | 'ico', bytes: Buffer): Promise<string> {
      await mkdir(icons, { recursive: true })
      const path = join(icons, `${id}.${extension}`)
      await writeFile(path, bytes)
      return path
    },

    removeIcons(id: string): void {
      for (const extension of ['png', 'ico']) rmSync(join(icons, `${id}.${extension}`), { force: true })
    },

    /** The app has its place at once. When its files or the list can't be written, this fails and it is gone again. */
    async add(app: InstalledApp, writeFiles: () => Promise<void>): Promise<void> {
      apps.push(app)
      try {
        await writeFiles()
        await store.commit()
      } catch (error) {
        apps.splice(apps.indexOf(app), 1)
        store.save()
        throw error
      }
    },

    /** Fails when the list can't be written, and then the app stays. */
    async remove(app: InstalledApp): Promise<void> {
      const index = apps.indexOf(app)
      apps.splice(index, 1)
      try {
        await store.commit()
      } catch (error) {
        apps.splice(index, 0, app)
        store.save()
        throw error
      }
    },

    setBounds(id: string, bounds: SavedBounds): void {
      const app = apps.find(each => each.id === id)
      if (!app) return
      app.bounds = bounds
      store.save()
    },
  }
}

export const pngAddress = (png: Buffer): string => `data:image/png;base64,${png.toString('base64')}`

/** Whether two apps would be the same one. */
export const isSameApp = (
  one: Pick<InstalledApp, 'startUrl' | 'scope'>,
  other: Pick<InstalledApp, 'startUrl' | 'scope'>,
): boolean => one.startUrl === other.startUrl && one.scope === other.scope
