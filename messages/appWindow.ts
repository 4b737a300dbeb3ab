import { fromAppWindow, fromContent } from './define.ts'
import type { StartRecord } from './windows/start.ts'
import type { ReservedKey } from './windows/windows.ts'

/** The title bar of an app's window, and the one above each page that the app has opened over itself, in pixels. */
export const APP_BAR_HEIGHT = 38

export interface AppLook {
  dark: boolean
  /** The id of the appearance style. */
  style: string
  /** "#rrggbb" */
  profileColor: string | null
}

export interface AppWindowStart extends Pick<StartRecord, 'language' | 'translations' | 'platform'> {
  readonly name: string
  /** A PNG as a data address. */
  readonly icon: string | null
  /** "#rrggbb" */
  readonly themeColor: string | null
  /** Seen until the page has painted. */
  readonly background: string
  /** The title bar is ours alone, and holds the window's buttons. */
  readonly overlay: boolean
  readonly look: AppLook
}

/** What the bar above a page tells of it. */
export interface AppPageState {
  /** Of the page, for what the user does in its bar. */
  page: number
  canGoBack: boolean
  loading: boolean
  /** The page lies outside the app, which needs the user's attention. */
  outOfScope: boolean
  /** With its port, if it has one. */
  host: string
  secure: boolean
  /** What the page asks to use: it "wants to …". */
  perm: { id: number; host: string; what: string } | null
}

export interface AppState extends AppPageState {
  full: boolean
  /** The pages above the app's own, the topmost last, each with its place below its bar. */
  popups: (AppPageState & { bounds: { x: number; y: number; width: number; height: number } })[]
}

export type AppAction = 'back' | 'reload' | 'stop' | 'open-in-browser' | 'close' | 'focus'

export const appWindowMessages = {
  'appshell:action': fromAppWindow<{ page: number; action: AppAction }>(),
  'appshell:permission': fromAppWindow<{ id: number; allow: boolean }>(),
  /** A link in an app's page leads out of the app. */
  'app-link-left': fromContent<string>(),
  /** The next window that the page opens may be for the answer to a form. */
  'app-form-sent': fromContent(),
}

export interface AppWindowNotices {
  'appshell:state': AppState
  'appshell:look': AppLook
}

export interface AppWindowQuestions {
  /** Whether a menu or a dialog of the window takes the press, which is the app's otherwise. */
  'appshell:reservedKey': { data: ReservedKey; answer: boolean }
  /** A menu at a point of the window. Answers the chosen entry, counted through all sections; -1 for none. */
  'appshell:menu': {
    data: { sections: { label: string; enabled: boolean }[][]; x: number; y: number }
    answer: number
  }
}

/** How far the links of an app's page lead. */
export interface LinkScope {
  /** What an address must begin with; without it the whole web is open. */
  within?: string
}

export interface AppPageNotices {
  'app-links': LinkScope
}
