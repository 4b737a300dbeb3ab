import { fromWindow } from './define.ts'
import type { ContextMenuFacts } from './tabs/pageEvents.ts'

/** For every frame of a window that shows an extension's page: its APIs work, and it can't take the window. */
export const EXTENSION_SANDBOX = 'allow-scripts allow-same-origin allow-forms allow-modals allow-downloads'

export const STORE_URL = 'https://chromewebstore.google.com'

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

/** `error` is a sentence for the user. */
export type ExtensionResult<Success = object> = ({ ok: true } & Success) | { ok: false; error: string }

type Switch = { id: string; on: boolean }
type ModeResult = ExtensionResult<{ restartRequired: boolean }>

export const extensionMessages = {
  'extensions:list': fromWindow<void, ExtensionList>(),
  'extensions:actions': fromWindow<void, ToolbarAction[]>(),
  'extensions:clickAction': fromWindow<{ id: string; anchor: Anchor }, ExtensionResult>(),
  /** With the name that the popup was opened under. */
  'extensions:popupClosed': fromWindow<string>(),
  'extensions:setEnabled': fromWindow<Switch, ExtensionResult>(),
  'extensions:remove': fromWindow<string, ExtensionResult<{ warning?: string }>>(),
  'extensions:reload': fromWindow<string, ExtensionResult>(),
  'extensions:setDeveloperMode': fromWindow<boolean, ModeResult>(),
  'extensions:setNetworking': fromWindow<boolean, ModeResult>(),
  'extensions:setAutoReload': fromWindow<Switch, ExtensionResult>(),
  'extensions:openOptions': fromWindow<string, ExtensionResult>(),
  'extensions:openGuide': fromWindow<void, ExtensionResult<{ path: string }>>(),
  'extensions:clearErrors': fromWindow<string, ExtensionResult>(),
  'extensions:openFolder': fromWindow<string, ExtensionResult>(),
  'extensions:menuItems': fromWindow<{ tabId: string; facts: ContextMenuFacts }, ExtensionMenuItem[]>(),
  'extensions:menuClicked': fromWindow<number>(),
}

export interface ExtensionNotices {
  'extensions:changed': undefined
  'extensions:autoReloaded': { id: string; name: string; ok: boolean; error?: string }
  /** Without an anchor it hangs in the window's corner. */
  'extensions:openPopup': { name: string; title: string; url: string; anchor?: Anchor }
  'extensions:sizePopup': { name: string; width: number; height: number }
  'extensions:closePopup': string
}
