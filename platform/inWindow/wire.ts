import type { GuestEvent } from './guestWire.ts'

/** What travels between a window's page and the main process, as JSON texts. Both halves of the layer share it. */

export type WindowState = 'normal' | 'minimized' | 'maximized' | 'fullscreen'

export interface Size {
  width: number
  height: number
}

export interface Rectangle extends Size {
  x: number
  y: number
}

export type FromPage =
  | { type: 'message'; name: string; data?: unknown; call?: number }
  | { type: 'answer'; call: number; result?: unknown; error?: string }
  /** The interface got or lost the keyboard, which can have gone to a tab's page in the same window. */
  | { type: 'focus'; hasFocus: boolean; isInTab: boolean }
  | { type: 'place'; bounds: Rectangle; state: WindowState; contentSize: Size; workArea: Rectangle }
  | { type: 'theme'; isDark: boolean }
  /** The Control key went down or up while the interface had the keyboard. */
  | { type: 'control'; isHeld: boolean }
  /** The window is about to close or to load anew, unless the answer to the engine's question was no. */
  | { type: 'askedToLeave' }
  | { type: 'guest'; id: string; event: GuestEvent }

export type ToPage =
  | { type: 'notice'; name: string; data?: unknown }
  | { type: 'question'; name: string; data?: unknown; call: number }
  | { type: 'answer'; call: number; result?: unknown; error?: string }

/** The names under which the two halves find each other in the page. */
export const BINDING = 'corvellaToMain'
export const RECEIVER = 'corvellaReceive'
export const START = 'corvellaStart'
