export const GUEST_TAG = 'controlledframe'

export const isGuest = (target: unknown): target is ControlledFrame =>
  target instanceof Element && target.localName === GUEST_TAG

/** A guest, or the frame that covers one. */
export const isPage = (target: unknown): target is HTMLElement =>
  isGuest(target) || (target instanceof HTMLIFrameElement && isGuest(target.previousElementSibling))

/** The parts of Chromium's guest element that this layer uses; TypeScript's own list does not have it. */
export interface ControlledFrame extends HTMLElement {
  partition: string
  src: string
  readonly contentWindow: Window
  readonly contextMenus: EventTarget
  readonly request: {
    createWebRequestInterceptor(options: object): {
      addEventListener(type: 'headersreceived', listener: (event: HeadersReceivedEvent) => void): void
    }
  }
  executeScript(details: object): Promise<unknown>
  reload(): void
  stop(): void
  setZoom(factor: number): Promise<void>
  getZoom(): Promise<number>
  setZoomMode(mode: 'per-origin' | 'per-view' | 'disabled'): Promise<void>
  setAudioMuted(isMuted: boolean): void
  setClientHintsUABrandEnabled(isEnabled: boolean): void
  clearData(options: { since: number }, types: Record<string, boolean>): Promise<void>
}

export interface HeadersReceivedEvent extends Event {
  request: { url: string }
  response: { headers: HeadersInit }
  setResponseHeaders(headers: Headers): void
}

export interface LoadEvent extends Event {
  url: string
  isTopLevel: boolean
}

export interface LoadAbortEvent extends LoadEvent {
  code: number
  reason: string
}

export interface AudioStateEvent extends Event {
  audible: boolean
}

export interface ConsoleMessageEvent extends Event {
  /** From -1 (verbose) to 2 (error). */
  level: number
  message: string
  line: number
  sourceId: string
}

export interface DialogEvent extends Event {
  messageType: string
  messageText: string
  defaultPromptText: string
  url: string
  dialog: { ok(text?: string): void; cancel(): void }
}

export interface PermissionRequestEvent extends Event {
  permission: string
  url?: string
  origin?: string
  request: { allow(): void; deny(): void }
}

export interface NewWindowEvent extends Event {
  targetUrl: string
  name: string
  windowOpenDisposition: string
  initialWidth: number
  initialHeight: number
  window: { attach(element: ControlledFrame): void; discard(): void }
}

/** The element's events by name. */
export interface GuestElementEvents {
  zoomchange: Event & { newZoomFactor: number }
  loadstart: LoadEvent
  loadcommit: LoadEvent
  loadstop: Event
  loadabort: LoadAbortEvent
  audiostatechanged: AudioStateEvent
  close: Event
  consolemessage: ConsoleMessageEvent
  dialog: DialogEvent
  permissionrequest: PermissionRequestEvent
  newwindow: NewWindowEvent
}
