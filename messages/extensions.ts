import { fromAnyWindow, fromContent, fromWindow, type Outcome } from './define.ts'
import type { ContextMenuFacts } from './tabs/pageEvents.ts'

/** For every frame of a window that shows an extension's page: its APIs work, and it can take neither window nor keyboard. */
export const extensionFrame = (readsClipboard: boolean) => ({
  sandbox: 'allow-scripts allow-same-origin allow-forms allow-modals allow-downloads',
  // It has the keyboard only once the window gives it. Nobody is asked about the clipboard: its permissions decide.
  allow: `focus-without-user-activation 'none'; clipboard-write${readsClipboard ? '; clipboard-read' : ''}`,
})

export const STORE_URL = 'https://chromewebstore.google.com'
/** The second is the older one. */
export const STORE_HOSTS = ['chromewebstore.google.com', 'chrome.google.com'] as const

export interface ExtensionError {
  message: string
  source: string
  /** Of the latest occurrence, in ms since 1970. */
  time: number
  url?: string
  line?: number
  /** From the second occurrence on. */
  count?: number
  /** A web page has reported it, and may have made it up. */
  unverified?: true
}

export interface ExtensionSummary {
  id: string
  name: string
  version: string
  description: string
  source: 'webstore' | 'unpacked'
  path: string
  enabled: boolean
  loaded: boolean
  installedAt: number | null
  devAutoReload: boolean
  manifestVersion: number | null
  backgroundType: 'service_worker' | 'page' | null
  iconDataUrl: string | null
  errors: ExtensionError[]
  unverifiedErrors: ExtensionError[]
  warnings: string[]
  hasAction: boolean
  hasPopup: boolean
  hasOptions: boolean
  permissions: string[]
  hostPermissions: string[]
  homepageUrl: string | null
  storeUrl: string | null
  needsNetworking: boolean
}

export interface ExtensionList {
  developerMode: boolean
  inspectBackgroundReady: boolean
  restartRequired: boolean
  /** As saved; `extensionNetworkingActive` is what this run began with. */
  extensionNetworking: boolean
  extensionNetworkingActive: boolean
  runtime: 'full' | 'basic'
  runtimeError: string | null
  extensions: ExtensionSummary[]
}

/** An extension's button, as it stands for a window's selected tab. */
export interface ToolbarAction {
  id: string
  name: string
  title: string
  iconDataUrl: string | null
  hasPopup: boolean
  badgeText: string
  badgeColor: string | null
}

/** In pixels of the window's content. */
export interface Anchor {
  x: number
  y: number
  width: number
  height: number
}

export interface ExtensionMenuItem {
  label: string
  type: 'normal' | 'submenu' | 'checkbox' | 'radio' | 'separator'
  enabled: boolean
  checked?: boolean
  submenu?: ExtensionMenuItem[]
  /** A data address. */
  icon?: string
  /** What the window sends back when the item is chosen. */
  key: number
}

/** After a failure there can be an extension all the same: one that is listed, and does not load. */
export type InstallResult =
  | { ok: true; extension: ExtensionSummary; path?: string }
  | {
      ok: false
      error: string
      /** The user has said no: there is nothing to tell them. */
      canceled?: true
      /** It is being installed already. */
      busy?: true
      extension?: ExtensionSummary
      path?: string
    }

/** What the user is asked before an extension is added. */
export interface InstallQuestion {
  requestId: string
  id: string
  name: string
  version: string
  description: string
  permissions: string[]
  hostPermissions: string[]
  permissionText: string[]
  /** Why it will not do its work yet. */
  networkNote: string | null
  iconDataUrl: string | null
  source: ExtensionSummary['source']
  /** One with this id is there already. */
  update?: boolean
  /** Of a folder of the user's own. */
  path?: string
}

type Switch = { id: string; on: boolean }
type ModeResult = Outcome<{ restartRequired: boolean }>

export const extensionMessages = {
  'extensions:list': fromWindow<void, ExtensionList>(),
  'extensions:actions': fromWindow<void, ToolbarAction[]>(),
  'extensions:clickAction': fromWindow<{ id: string; anchor: Anchor }, Outcome>(),
  /** With the name that the popup was opened under. */
  'extensions:popupClosed': fromWindow<string>(),
  /** The window has lost the keyboard while its popup had it. */
  'extensions:popupLeft': fromWindow(),
  /** Answered once no frame of the window asks anything: only then can one be removed. */
  'extensions:refuseQuestions': fromAnyWindow(),
  'extensions:setEnabled': fromWindow<Switch, Outcome>(),
  'extensions:remove': fromWindow<string, Outcome<{ warning?: string }>>(),
  'extensions:reload': fromWindow<string, Outcome>(),
  'extensions:setDeveloperMode': fromWindow<boolean, ModeResult>(),
  'extensions:setNetworking': fromWindow<boolean, ModeResult>(),
  'extensions:setAutoReload': fromWindow<Switch, Outcome>(),
  'extensions:openOptions': fromWindow<string, Outcome>(),
  /** Takes the id or the address of its page in the store. */
  'extensions:install': fromWindow<string, InstallResult>(),
  'extensions:loadUnpacked': fromWindow<void, InstallResult>(),
  'extensions:create': fromWindow<{ name: string }, InstallResult>(),
  'extensions:inspect': fromWindow<{ id: string; target: 'background' | 'popup' }, Outcome>(),
  'extensions:openGuide': fromWindow<void, Outcome<{ path: string }>>(),
  'extensions:clearErrors': fromWindow<string, Outcome>(),
  'extensions:menuItems': fromWindow<{ tabId: string; facts: ContextMenuFacts }, ExtensionMenuItem[]>(),
  'extensions:menuClicked': fromWindow<number>(),
  /** A page of the store is there, or has changed its address. */
  'extensions:storePageShown': fromContent(),
  /** The user has clicked our button in the page of the extension with this id. */
  'extensions:storeButtonClicked': fromContent<string>(),
}

export interface ExtensionNotices {
  'extensions:changed': undefined
  'extensions:autoReloaded': { id: string; name: string; ok: boolean; error?: string }
  /** Without an anchor it hangs in the window's corner. */
  'extensions:openPopup': {
    name: string
    title: string
    url: string
    readsClipboard: boolean
    anchor?: Anchor
  }
  'extensions:sizePopup': { name: string; width: number; height: number }
  'extensions:closePopup': string
  /** Nobody waits for the answer to this question any more. */
  'extensions:withdrawQuestion': string
  /** An install that was started in a page of the store. */
  'extensions:installFailed': { id: string; error: string }
}

export interface ExtensionQuestions {
  'extensions:mayInstall': { data: InstallQuestion; answer: boolean }
}

export interface StoreButton {
  id: string
  label: string
  isBusy: boolean
}

export interface ExtensionPageNotices {
  /** Nothing takes the button away. */
  'extensions:storeButton': StoreButton | null
}
