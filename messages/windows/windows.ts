import { fromAnyWindow, fromWindow } from '../define.ts'
import type { KeyInput } from '../tabs/pageEvents.ts'

export interface FileFilter {
  name: string
  /** Without the dot; `*` stands for every file. */
  extensions: string[]
}

export interface OpenDialogOptions {
  title?: string
  defaultPath?: string
  buttonLabel?: string
  filters?: FileFilter[]
  properties?: ('openFile' | 'openDirectory' | 'multiSelections')[]
}

export interface SaveDialogOptions {
  title?: string
  defaultPath?: string
  buttonLabel?: string
  filters?: FileFilter[]
}

export interface PromptField {
  id: string
  type?: 'text' | 'email' | 'password'
  placeholder?: string
  value?: string
}

export interface PromptOptions {
  text?: string
  values?: PromptField[]
  ok?: string
  cancel?: string
  width?: number
  height?: number
  title?: string
  /** Nobody in the window has asked for it. What the user goes on typing is not for it. */
  isUnexpected?: boolean
  /** By which `endDialog` takes the question back. */
  id?: string
}

/** What was typed, by field id; the empty text after every way of closing other than OK. */
export type PromptAnswer = Record<string, string> | ''

export interface MessageBoxOptions {
  type?: 'info' | 'warning' | 'question' | 'error'
  title?: string
  message: string
  detail?: string
  buttons: string[]
  /** The button that Enter presses; 0 when absent. */
  defaultId?: number
  /** The button that Escape presses; the last one when absent. */
  cancelId?: number
  /** After so many ms without an answer the box goes away, as if by Escape. */
  limit?: number
  /** Nobody in the window has asked for it. What the user goes on typing does not allow it. */
  isUnexpected?: boolean
  /** It answers a key that can stand in the middle of others: what follows that at once does not allow it. */
  isOfKey?: boolean
  /** Of such a key's questions: it is about no more than one page. */
  isAboutPage?: boolean
}

export interface TypedAhead {
  /** As `LetterKeeper` gives it. */
  text: string
  /** How much of what was typed after it has come before it. */
  overtakenBy: number
}

export const windowMessages = {
  quit: fromWindow(),
  showFocusModeDialog2: fromWindow(),
  'set-window-title': fromWindow<string>(),
  minimize: fromAnyWindow(),
  maximize: fromAnyWindow(),
  unmaximize: fromAnyWindow(),
  close: fromAnyWindow(),
  setFullScreen: fromAnyWindow<boolean>(),
  newWindow: fromWindow<{ initialTask?: string }>(),
  /** For the window that this one has just asked for. */
  typeInNewWindow: fromWindow<TypedAhead>(),
  pressInNewWindow: fromWindow<ReservedKey>(),
  prompt: fromWindow<PromptOptions, PromptAnswer>(),
  swallowed: fromAnyWindow<string>(),
  clearStorageData: fromWindow(),
}

export type ReservedKey = Pick<KeyInput, 'key' | 'alt' | 'shift' | 'control' | 'meta'>

export interface WindowNotices {
  maximize: undefined
  unmaximize: undefined
  minimize: undefined
  'enter-full-screen': undefined
  'leave-full-screen': undefined
  focus: undefined
  blur: undefined
  windowFocus: undefined
  enterFocusMode: undefined
  exitFocusMode: undefined
  addTab: { url?: string }
  /** A press that neither the interface nor a page has seen. */
  reservedKey: ReservedKey
  /** What was typed for this window before it was there. */
  typedAhead: TypedAhead
  /** And pressed. */
  pressedAhead: ReservedKey
  /** The window that this one has asked for last. */
  nextWindowClosed: undefined
  /** The user has asked the engine itself for a reload. */
  reloadTab: undefined
  'session-not-saved': undefined
  /** Nobody waits for the answer any more: a prompt by its `id`, a file chooser by its `session`. */
  endDialog: string
}

/** Drawn by the window above its pages. */
export interface WindowDialogs {
  showPrompt: { data: PromptOptions; answer: PromptAnswer }
  /** Answers the number of the chosen button. */
  showMessageBox: { data: MessageBoxOptions; answer: number }
}
