import type { ContextMenuFacts, KeyInput } from '../pages/events.ts'
import type { FromWorld, ToWorld } from '../pageWorld/wire.ts'
import type { HeldKey, ProgramsTyping } from '../shared/heldKeys.ts'
import type { ReadingPlace } from './readingPlace.ts'

/** What the layer's script in a page's frame and the main process say to each other, as JSON texts. */

export type FromFrame =
  /** A message of the program's content script, with the origin that its document really has. */
  | { type: 'message'; name: string; data?: unknown; origin: string }
  | { type: 'key'; input: KeyInput }
  /** Told once more as the page goes: the next one's answer may have cut the line before. */
  | { type: 'lastPress'; input: KeyInput }
  /** A character that reached the page although the keyboard was on its way to the interface. */
  | { type: 'typedAhead'; text: string }
  /** The document has no element yet, or has its first one. */
  | { type: 'empty'; isEmpty: boolean }
  /** The user writes a letter or a word out of several keys, such as an accent and its letter. */
  | { type: 'composition'; isOpen: boolean }
  /** `isScripts` where a client's script moves it in a page in which the user has been. */
  | { type: 'focus'; hasFocus: boolean; isScripts?: boolean }
  /** `isBesideProgram` for the user's own during the program's input. */
  | { type: 'press'; isTouch: boolean; at: number; isBesideProgram: boolean }
  /** The user has clicked into a text, and so is about to type. */
  | { type: 'caretSet' }
  /** A click or a key that is the page's own; the program's input for the page counts too. */
  | { type: 'userActs' }
  /** The page goes to another address, or makes one up, and keeps the present one in the history. */
  | { type: 'addsEntry' }
  /** When the page leaves an entry of its history, and with what it holds. */
  | ({ type: 'leavesEntry' } & PageEntry)
  /** The document is there again for an entry that was left, or has been loaded anew. */
  | { type: 'comesBack'; key: string; isReload: boolean }
  | { type: 'heldKey'; held: HeldKey }
  /** The key or text of a program in another page has come here, and was kept from this one. */
  | { type: 'strayKey' }
  /** A client's script has put the focus here, or found it here; keys are held until it is known whether it was the user's. */
  | { type: 'scriptFocuses' }
  /** The user drags a link or the like, perhaps out of the page. */
  | { type: 'dragStarts' }
  | { type: 'title'; title: string }
  | { type: 'icons'; icons: string[] }
  | { type: 'themeColor'; color: string | null }
  /** `mayHide` where the right click may have been on something in a closed shadow root, which only the engine can enter. */
  | {
      type: 'menu'
      facts: Omit<ContextMenuFacts, 'frameId' | 'frameURL'>
      screenX: number
      screenY: number
      mayHide: boolean
    }
  /** The user works in a page that a service worker serves. */
  | { type: 'hasWorker' }
  /** Unsaved work of the user's is there again, in a document that they have not touched: the engine would not ask. */
  | { type: 'hasWorkBack' }
  /** It has unsaved work, and has stopped a load of its own for the question. */
  | { type: 'mayLeave' }
  /** The engine's print dialog is about to open, or has closed. */
  | { type: 'print'; isOpen: boolean }
  /** A link that belongs to another program. */
  | { type: 'otherApplication'; url: string }
  | { type: 'pageWorld'; message: FromWorld; hasGesture: boolean }

/** What a document can tell by the console alone: one that may run no scripts, or whose place the next one takes. */
export type FromConsole = Extract<FromFrame, { type: 'key' | 'title' | 'lastPress' }>

export type ToFrame =
  /** The frame's line is there; what it had to say before follows now. */
  | { type: 'connected' }
  | { type: 'message'; name: string; data?: unknown }
  /** For the program's content script, which answers at once. */
  | { type: 'question'; name: string }
  | { type: 'boundKeys'; keys: readonly BoundKey[] }
  /** The Control key went down or up while another page had the keyboard. */
  | { type: 'control'; isHeld: boolean }
  /** Answers the element of the last right click. */
  | { type: 'menuHost' }
  /**
   * Its closed shadow root: not as a text, but the object itself. Answers whether the click was on something in there, for
   * which another "menu" has come then.
   */
  | { type: 'menuRoot'; root: ShadowRoot }
  /** The element of a frame, the object itself too, as its page is printed. A foreign one has a process of its own. */
  | { type: 'printedFrame'; frame: HTMLElement; isForeign: boolean }
  /** The user comes back from the menu of this frame, where another one may have taken the focus meanwhile. */
  | { type: 'menuCloses' }
  /** Puts a word in place of the one that was right-clicked. */
  | { type: 'replaceWord'; word: string }
  /** Before a load of the program's, which goes so many entries through the history. */
  | { type: 'hasUnsavedWork'; offset: number }
  /** The user gives the work up. */
  | { type: 'leave' }
  /** Answers what the page holds that a new load would lose. */
  | { type: 'remember'; isMove: boolean }
  | { type: 'recall'; memory: PageMemory }
  /** A server has taken it, while the page has unsaved work back. */
  | { type: 'hasSent'; text: string }
  /** Brings back what was read there, unless the page does so itself. */
  | { type: 'returnTo'; place: ReadingPlace }
  /** Answers whether the user has opened a list and not chosen from it yet. */
  | { type: 'isChoosing' }
  /**
   * The page borrows the keyboard for the program's own input, which is this key, the mouse or a script, and holds all
   * other keys. Answers a `UsersPresence`. `isLeft`: the page believes that it has the keyboard, but the user is elsewhere,
   * and the focus is where the program's script has put it. With `isAfterScript` it is there too if it is not where the
   * user pressed last.
   */
  | ({
      type: 'loanBegins'
      usesMouse: boolean
      isLeft: boolean
      isAfterScript: boolean
      isStepwise: boolean
    } & ProgramsTyping)
  /** A client's script is about to run, or has: what moves the focus between the two, and is no press, is that script. */
  | { type: 'scriptRuns'; isOver: boolean }
  /** It has moved the focus to another frame. Answers when this one has lost it. */
  | { type: 'loseToScript' }
  /** Where the program's mouse is about to press or let go, in CSS pixels of the top frame: any other press is the user's. */
  | { type: 'programPresses'; x: number; y: number }
  /**
   * A program in another page borrows the keyboard, which the user has here, and the page is not to notice. Should they
   * click here meanwhile, what the program types would come here.
   */
  | ({ type: 'lendKeyboard' } & ProgramsTyping)
  /** It is about to come back, with the keys that the user has pressed meanwhile: where it does, `keysReturn` follows. */
  | { type: 'endLending'; isBack: boolean }
  /** The focus goes to where the program's last input left it, or stays where its script has moved it since. */
  | { type: 'giveToProgram'; isMoved: boolean }
  /**
   * The next one finds the focus where it is now. Answers when the page has lost the keyboard, if it is about to, and
   * then tells whether the program's key has come here.
   */
  | { type: 'inputEnds'; isLosing: boolean }
  /** The focus goes to where the user had it. */
  | { type: 'giveToUser' }
  /** That is in another frame. Answers when this one has lost the focus. */
  | { type: 'loseToUser' }
  /** `isUsers` for the frame in which the user works, where `keysReturn` follows. */
  | { type: 'loanEnds'; isUsers: boolean }
  /**
   * The held keys that are about to be pressed again. Others wait for them, and are held in their turn. Answers false
   * where there are none left, or with `isLast`, and all keys pass.
   */
  | { type: 'keysReturn'; keys: HeldKey[]; isLast: boolean }
  /**
   * The interface has given the keyboard back to the page. Answers whether a program had worked there meanwhile, and the
   * focus had to go back to the user's place.
   */
  | { type: 'userReturns' }
  /** A program takes a step in the page. What the user has written since that time, in ms since 1970, is theirs. */
  | { type: 'programActs'; since: number }
  /** It is the user who has the browser load another page. */
  | { type: 'userLeaves' }
  /** No field of the interface has opened for what the page has handed on. */
  | { type: 'returnTypedAhead' }
  /** Answers a `FocusClaim`. */
  | { type: 'noteFocus' }
  | { type: 'noteFrameInUse' }
  /** Answers whether the page has focused something else since then. */
  | { type: 'hasMovedFocus' }
  /** The top frame has the keyboard back. It goes on to the frame that the page has focused meanwhile, or to the last field. */
  | { type: 'takeKeyboard' }
  /** Focuses again the frame, and the element in it that was noted or had the focus last, once that has lost it. */
  | { type: 'restoreFocus'; isLosing: boolean }
  /** Puts the caret or selection back to where it was when the frame lost the focus. */
  | { type: 'restoreCaret' }
  /** Answers a `PasswordState`. */
  | { type: 'passwords'; marksThem: boolean }
  /** Marks the fields that hold a password which was entered in this document. */
  | { type: 'markPasswords' }
  /** Answers the text without those passwords. */
  | { type: 'hidePasswords'; text: string }
  | { type: 'pageWorld'; message: ToWorld }
  /** Answers which devices the page says that it is asking for. */
  | { type: 'mediaTypes' }

/** What the user has written in a field or an editor, which is known by its look and its place among those alike. */
export interface WrittenText {
  mark: string
  count: number
  index: number
  value: string
  /** What it held before the user wrote there. */
  earlier?: string | undefined
  /** What a field holds by its page's HTML. */
  initial?: string | undefined
}

/** An entry in the history of a page. */
export interface PageEntry {
  key: string
  url: string
  /** The page's note to itself, as JSON. Only the main process knows this and the next. */
  state?: string | undefined
  /** How far the page's body was scrolled, in pixels of the screen. */
  place?: [x: number, y: number] | undefined
  reading?: ReadingPlace | undefined
}

export interface FramePlace {
  url: string
  scroll: [x: number, y: number]
}

/** The state of a page in its top frame. */
export interface PageMemory {
  origin: string
  /** Without its fragment. */
  url: string
  /** What the page said when it moved to another window: only the very same one may get its texts back. */
  text?: string
  place: ReadingPlace
  written: WrittenText[]
  /** The user was to be asked before it went. */
  isUnsaved?: boolean
  storage: Record<string, string>
  /** By how far they lie from the present one. The page knows only those next to it that are of its own site. */
  entries: Record<number, PageEntry>
  /** What the main process knows of the others, the last one that was left at the end. */
  elsewhere?: PageEntry[]
  framePlaces?: FramePlace[]
}

/** A key press that belongs to the browser. */
export interface BoundKey {
  /** In lower case, as the key gives it without Shift: "t", "9", "f5", "arrowleft". */
  key: string
  control?: boolean
  shift?: boolean
  alt?: boolean
  meta?: boolean
  /** A page that cancels the press has taken it for itself, and it is not reported. */
  yields?: boolean
  /** What is typed next is meant for a field of the interface. */
  opensField?: boolean
  /** The page never sees the press. */
  isHidden?: boolean
}

export interface FrameStart {
  /** Marks what is for us in the console. */
  secret: string
  /** Of the page's own world. */
  channel: string
  boundKeys: readonly BoundKey[]
}

/** The isolated world that the scripts live in, and the names in it. */
export const WORLD = 'corvella'
export const BINDING = 'corvellaToMain'
export const RECEIVER = 'corvellaReceive'
export const START = 'corvellaStart'
/** Event of a client's script that focuses what has the focus already: the engine raises none. */
export const REFOCUS = 'corvella-refocus'
/** Event at the place where a search has left the user. The keyboard then goes to no other. */
export const SEARCH_ENDED = 'corvella-search-ended'

/** Whether the user works in a frame now, or has left the focus there for another place. */
export type UsersPresence = 'here' | 'left' | 'none'

/** Whether a frame's focused element is one of its own, and then whether the frame itself is the focused one. */
export type FocusClaim = 'none' | 'inFrame' | 'had' | 'has'
