import { fromWindow } from './define.ts'

/** An installed app as the windows show it. */
export interface PublicApp {
  id: string
  name: string
  startUrl: string
  scope: string
  /** "#rrggbb" */
  themeColor: string | null
  installedAt: number
  /** With its port, if it has one. */
  host: string
  /** The host and the path of the app's scope. */
  scopeLabel: string
  /** A PNG as a data address. */
  icon: string | null
  /** How many shortcuts were made for it. */
  shortcuts: number
  /** It has a window. */
  open: boolean
}

/** What the user is shown before a site is installed. */
export interface InstallPreview {
  /** Installs it, once. */
  token: string
  name: string
  fromManifest: boolean
  /** Why the site's manifest could not be used. */
  manifestError: string | null
  startUrl: string
  themeColor: string | null
  scopeLabel: string
  icon: string | null
  /** The same app is installed already. */
  installedId: string | null
  canShortcut: boolean
}

export interface InstallOptions {
  name: string
  desktop?: boolean
  startMenu?: boolean
  /** The new app's window opens unless this is false. */
  open?: boolean
}

export type PageCheck =
  | { web: false }
  | {
      web: true
      url: string
      private: boolean
      /** The page names a web app manifest; looked for only where no installed app holds the page. */
      manifest: boolean
      installedId: string | null
      installedName: string | null
    }

export interface AppRefusal {
  ok: false
  error: string
  /** The app that is there already. */
  id?: string
}

export type AppAnswer<Fields = unknown> = ({ ok: true } & Fields) | AppRefusal

/** A window names a tab, a token or an app; never an address. */
export const appMessages = {
  'apps:check': fromWindow<string, AppAnswer<PageCheck>>(),
  'apps:prepare': fromWindow<string, AppAnswer<InstallPreview>>(),
  'apps:install': fromWindow<
    { token: string; options: InstallOptions },
    AppAnswer<{ app: PublicApp; warnings: string[] }>
  >(),
  'apps:list': fromWindow<void, AppAnswer<{ apps: PublicApp[]; canShortcut: boolean }>>(),
  'apps:open': fromWindow<string, AppAnswer>(),
  'apps:openFromTab': fromWindow<string, AppAnswer<{ id: string }>>(),
  'apps:uninstall': fromWindow<string, AppAnswer<{ shortcutsLeft: number }>>(),
}

export interface AppNotices {
  /** Other apps are installed or open than before. */
  appsChanged: undefined
}

/** What a site's page says about itself. All of it comes from strangers. */
export interface PageFacts {
  title: string
  manifestUrl: string | null
  manifestText: string | null
  manifestError: string | null
  icons: PageIcon[]
  /** The page's own theme colour, "#rrggbb". */
  meta: string | null
  /** Those that the manifest names. */
  colors: { theme?: string | null; background?: string | null }
}

export interface PageIcon {
  src: string
  sizes: string
  /** Made for a phone's home screen. */
  touch: boolean
}

/** The script that reads a site's page for its app, by its name in that page. */
export const APP_PAGE_SCRIPT = 'corvellaAppReader'
export interface AppPageScript {
  hasManifest(): boolean
  readPage(): Promise<PageFacts>
  /** Gives a PNG data address; nothing when the page may not draw the picture. */
  drawIcon(src: string): Promise<string | null>
}

/** The longest text of a manifest, in characters. */
export const MAX_MANIFEST = 262_144
export const FETCH_MS = 8000
