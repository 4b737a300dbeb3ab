/** The code of a load that was stopped, became a download, or brought no page: the old page stays. */
export const ABORTED = -3

/** For a page that has no title, or has not told it yet. */
export const standInTitle = (url: string): string => url.replace(/^https?:\/\//, '')

/** The events of a tab's page, each with its arguments in order. None is raised while a history is restored. */
export interface PageEvents {
  /**
   * Also for a change within the same document (`isInPlace`). With `mayBePosted` the load may send a form; `isOutside` is
   * that of a program which has the page itself load, and works there.
   */
  'did-start-navigation': [
    url: string,
    isInPlace: boolean,
    isMainFrame: boolean,
    mayBePosted: boolean,
    isOutside: boolean,
  ]
  'did-navigate': [url: string, httpResponseCode: number, httpStatusText: string]
  'did-navigate-in-page': [url: string, isMainFrame: boolean]
  /** What Back and Forward lead to may be another, as after a step within a frame. */
  'history-changed': []
  /** `ABORTED` is no fault of the address. */
  'did-fail-load': [errorCode: number, errorDescription: string, validatedURL: string, isMainFrame: boolean]
  /** At once, when the top document is replaced or has ended with its process. `url` is already the next one's. */
  'document-gone': []
  /** A site that could not be asked over HTTPS is asked over HTTP now. */
  'https-missing': [url: string]
  'did-start-loading': []
  'did-stop-loading': []
  'did-finish-load': []
  'dom-ready': []
  /** `explicitSet` is false for a `standInTitle`. */
  'page-title-updated': [title: string, explicitSet: boolean]
  'page-favicon-updated': [icons: string[]]
  /** "#rrggbb" */
  'did-change-theme-color': [color: string | null]
  'media-started-playing': []
  'media-paused': []
  'enter-html-full-screen': []
  'leave-html-full-screen': []
  'found-in-page': [result: FindResult]
  /** The place is where it opens in the window. */
  'context-menu': [menu: ContextMenuFacts, place: { x: number; y: number }]
  'before-input-event': [input: KeyInput]
  /** A character, or "\b", that was meant for the field that a shortcut has just opened. */
  'typed-ahead': [text: string]
  /** The user drags a link or the like, perhaps out of the page. */
  'drag-started': []
  'render-process-gone': [details: { reason: string; exitCode: number }]
  focus: []
  /** A window has begun to show the page. */
  shown: []
  /** No window shows the page any more. */
  hidden: []
  /** A busy page tells of a press late: `at` is when it was, in ms since 1970. */
  'input-event': [input: { type: 'mouseDown' | 'touchStart' | 'gestureTapDown'; at: number }]
  /** What all frames logged since the last time, uncaught errors included; of a flood only the end. */
  'console-messages': [lines: ConsoleLine[]]
  /** Whoever has not seen to the page's unsaved work, such as its own script, leaves it to the user. */
  'close-requested': [from: { isAsked: boolean }]
  /** The page's alert, confirm or prompt has its answer, from whomever. */
  'dialog-closed': []
  destroyed: []
}

/** The events that travel on to the window that shows the page. */
export const RELAYED_EVENTS = [
  'did-start-navigation',
  'did-navigate',
  'did-navigate-in-page',
  'history-changed',
  'did-fail-load',
  'https-missing',
  'did-start-loading',
  'did-stop-loading',
  'did-finish-load',
  'page-title-updated',
  'page-favicon-updated',
  'did-change-theme-color',
  'media-started-playing',
  'media-paused',
  'enter-html-full-screen',
  'leave-html-full-screen',
  'found-in-page',
  'context-menu',
  'before-input-event',
  'typed-ahead',
  'input-event',
  'drag-started',
  'render-process-gone',
  'focus',
  'close-requested',
] as const satisfies (keyof PageEvents)[]

export interface ConsoleLine {
  level: 'verbose' | 'info' | 'warning' | 'error'
  /** At most 2000 characters. */
  message: string
  /** "address:line", or empty. */
  source: string
}

export interface FindResult {
  matches: number
  /** Counted from 1; 0 without a match. */
  activeMatchOrdinal: number
}

export interface KeyInput {
  type: 'keyDown' | 'keyUp'
  /** "t", "(", "Tab", "ArrowLeft" */
  key: string
  /** The physical key: "KeyT" */
  code: string
  isAutoRepeat: boolean
  alt: boolean
  shift: boolean
  control: boolean
  meta: boolean
  /** When the user pressed it, in ms since 1970. A busy page tells of it late. */
  at: number
}

export interface ContextMenuFacts {
  /** The point in the page, in pixels from its top left corner. */
  x: number
  y: number
  linkURL: string
  linkText: string
  /** The clicked document, for `sendToFrame`. */
  frameId: number
  frameURL: string
  srcURL: string
  mediaType: 'none' | 'image' | 'video' | 'audio' | 'canvas'
  altText: string
  selectionText: string
  /** The word that was clicked in a text that the user can edit; empty elsewhere. */
  editedWord: string
  editFlags: { canCut: boolean; canCopy: boolean; canPaste: boolean; canSelectAll: boolean }
  /** "none", or such as "input-password", "text-area" */
  formControlType: string
}
