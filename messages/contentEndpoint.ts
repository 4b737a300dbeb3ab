import type { DataOf, Payload } from './define.ts'
import type { ToMain, ToPage } from './index.ts'

type FromPage = {
  [Name in keyof ToMain as ToMain[Name]['from'] extends 'window' ? never : Name]: ToMain[Name]
}

/** A content script's line to the program. */
export interface ContentEndpoint {
  send<Name extends keyof FromPage>(name: Name, ...data: Payload<DataOf<FromPage[Name]>>): void
  /** The result stops listening. */
  on<Name extends keyof ToPage>(name: Name, listener: (data: ToPage[Name]) => void): () => void
  readonly isTopFrame: boolean
  /** The frame shows one of the browser's own pages. */
  readonly isInternal: boolean
}

declare global {
  /** Put by the engine layer into the scripts' own world of every frame, before the page's first script. */
  var corvellaPage: ContentEndpoint
}
