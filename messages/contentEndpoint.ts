import type { DataOf, Payload } from './define.ts'
import type { ToMain, ToPage } from './index.ts'

type FromPage = {
  [Name in keyof ToMain as ToMain[Name]['from'] extends 'content' | 'internal' ? Name : never]: ToMain[Name]
}

/** To the content script of every frame of a page, answered at once. */
export interface FrameQuestions {
  hasUnsavedInput: boolean
  /**
   * Until when a text that the user has typed stood in its field, in ms since 1970: a time that never comes while it
   * does, 0 without one.
   */
  usersTextUntil: number
  /** A recorder has reported the text that the user was still writing. */
  finishWriting: void
  /** The user is on their way to an entry of a list that the browser has opened in the page. */
  isChoosing: boolean
}

/** A content script's line to the program. */
export interface ContentEndpoint {
  send<Name extends keyof FromPage>(name: Name, ...data: Payload<DataOf<FromPage[Name]>>): void
  /** The result stops listening. */
  on<Name extends keyof ToPage>(name: Name, listener: (data: ToPage[Name]) => void): () => void
  /** Answers a question that the program puts to all frames of a page. */
  answer<Name extends keyof FrameQuestions>(name: Name, answer: () => FrameQuestions[Name]): void
  /** Whether an event comes of the user's own input, and not of a script or of a program that works in the page. */
  isUsersDoing(event: Event): boolean
  /** Whether the page would have the user asked before it goes. */
  hasUnsavedWork(): boolean
  readonly isTopFrame: boolean
  /** The frame shows one of the browser's own pages. */
  readonly isInternal: boolean
}

declare global {
  /** Put by the engine layer into the scripts' own world of every frame, before the page's first script. */
  var corvellaPage: ContentEndpoint
}
