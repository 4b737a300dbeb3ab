import type { ConsoleLine } from '../../messages/tabs/pageEvents.ts'
import type { FromConsole } from '../inPage/wire.ts'
import type { LockedInput } from '../pageWorld/wire.ts'
import type { HeldKey, ProgramsTyping } from '../shared/heldKeys.ts'
import type { Typing } from '../shared/typing.ts'
import type { Rectangle } from './wire.ts'

/** What happens to a guest element, as the window's page tells it to the main process. */
export type GuestEvent =
  | { type: 'failed'; url: string; isMainFrame: boolean; code: number; reason: string }
  | { type: 'audible'; isAudible: boolean }
  | { type: 'fullscreen'; isOn: boolean }
  | { type: 'byConsole'; message: FromConsole }
  | { type: 'console'; lines: ConsoleLine[] }
  | { type: 'consoleFlood'; isTorrent: boolean }
  | { type: 'lockedInput'; input: LockedInput }
  | { type: 'pointerFreed' }
  | { type: 'missedPress'; press: MissedPress }
  /** The page closed itself. */
  | { type: 'closed' }
  | ({ type: 'question'; question: number } & GuestQuestion)

/** One half of a press that was meant for the guest and came to the window, in pixels from the guest's corner. */
export interface MissedPress {
  type: 'mousePressed' | 'mouseReleased'
  x: number
  y: number
  button: 'left' | 'middle' | 'right'
  clickCount: number
  modifiers: number
}

export type GuestQuestion =
  | { kind: 'dialog'; dialog: string; message: string; defaultText: string; url: string }
  | { kind: 'permission'; permission: string; url: string }
  | { kind: 'newWindow'; url: string; disposition: string; width: number; height: number }

/** A page of an extension that lies over a guest. */
export interface CoverPage {
  url: string
  /** What it will give as its place. */
  name: string
  readsClipboard: boolean
}

/** What the main process does with one guest element. Each goes by an id that no page can guess. */
export interface ElementCommands {
  /** The page has a last moment, in which nobody sees or hears it and no question of it is passed on. */
  retire(id: string): void
  remove(id: string): void
  /** Removes all that the guest's partition holds, for every guest of it. */
  clear(id: string): Promise<void>
  clearCache(id: string): Promise<void>

  /** Brings the guest above the others. */
  show(id: string): void
  hide(id: string): void
  /** A hidden guest is drawn, unseen, until everybody who asked for that has taken it back. */
  keepDrawn(id: string, isWanted: boolean): void
  /** Settles when the guest can be sent to another page without harm to the one that is seen. */
  expectLoad(id: string): Promise<void>
  /** For good: neither the Tab key nor a screen reader reaches it. */
  makeInert(id: string): void
  setBounds(id: string, bounds: Rectangle): void
  setBackground(id: string, color: string): void
  /** What was asked for at this time, in ms since 1970, comes too late when the interface has taken the keyboard since. */
  focus(id: string, asked?: number): void
  /** For when the engine has lost track of the frame there that has it. */
  renewFocus(id: string): void
  /** Which part of the interface gave the guest the keyboard, if no press or the page itself did. Says so only once. */
  givenBy(id: string): 'menu' | 'other' | undefined
  /** The user has pressed a button in the guest at this time, in ms since 1970, and so taken the keyboard there. */
  takeKeyboard(id: string, pressedAt: number): void
  /** The page that covers the guest has got the keyboard. It goes back unless the user has gone to that page. */
  coverFocused(id: string): void
  /** Settles when what the user types comes to the interface. */
  keyboardComes(): Promise<void>
  /** Settles when no more keys come that the engine had before. */
  keysHaveCome(): Promise<void>
  /** Gives the keyboard to the interface, unless the user has taken it elsewhere already. */
  loseKeyboard(id: string): void
  /** Gives whether the window now holds the mouse for the guest. */
  lockPointer(id: string): Promise<boolean>
  unlockPointer(id: string): void

  /** Lays a frame with this page over the guest, in place of the last; without one the guest is bare again. */
  cover(id: string, page?: CoverPage | null): void

  reload(id: string): void
  stop(id: string): void
  setZoom(id: string, factor: number): void
  setMuted(id: string, isMuted: boolean): void
  /** Whether scripts of web pages run, from the next load on. */
  setRunsScripts(id: string, runsScripts: boolean): void
  /** Settles when the page's scripts have let another run, also while the next page is on its way. */
  runNothing(id: string): Promise<void>
  /** Runs a script whose listeners are called in sandboxed documents too. */
  watchSandboxed(id: string, script: string): Promise<void>
}

/** Whether the guest had the keyboard, got it or can't have it. */
export type LoanStart = 'kept' | 'moved' | 'refused'

/** The steps in which a guest borrows the window's keyboard. */
export interface LoanCommands {
  /** What the user types in the interface. */
  typing(): Typing
  hasKeyboard(id: string): boolean
  /** With what the program is about to type there. */
  beginLoan(id: string, own: ProgramsTyping): LoanStart
  /** With `isUsers` the user has gone to the guest meanwhile, which then keeps the keyboard. */
  giveBack(isUsers: boolean): void
  /** For when the page has not got that. Gives whether it had come to the interface. */
  dropOwnTyping(): boolean
  /** Types the text that was held back, and gives the keys that only the main process can press. */
  handOn(heldInPage: HeldKey[]): HeldKey[]
  /** Does that once more. */
  endLoan(heldInPage: HeldKey[]): HeldKey[]
}

export interface GuestCommands extends ElementCommands, LoanCommands {
  /** Settles when the guest can be sent to its first page. `address` is one of the two below. */
  create(id: string, partition: string, bounds: Rectangle, address: string): Promise<void>
  /** Makes an element for the window that a page asked for. */
  adopt(id: string, partition: string, bounds: Rectangle, question: number): Promise<void>

  answerDialog(question: number, isAccepted: boolean, text?: string): void
  answerPermission(question: number, isAllowed: boolean): void
  refuseWindow(question: number): void

  /** Pictures travel as data addresses. */
  toPng(picture: string): Promise<string>
}

/**
 * The empty page that a guest starts on. It must really load: only then does the first real page get a process of its
 * own, apart from the other guests of its partition.
 */
export const startAddress = (mark: string): string => `about:blank#${mark}`

/**
 * A guest that has no other to share a process with can do without: it waits here, as its request gets no answer. The
 * address is of the site that it is about to show, so that the engine already starts the process for that. Of a port
 * that the engine refuses, it has no service worker, and no server would ever be asked.
 */
export function heldAddress(mark: string, firstPage: string): string {
  const { protocol, hostname } = new URL(firstPage)
  return `${protocol}//${hostname}:1/${mark}`
}
const HELD = /^https?:\/\/[^/]+:1\/[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/
export const isHeldAddress = (url: string): boolean => HELD.test(url)

export const GUESTS = 'corvellaGuests'
