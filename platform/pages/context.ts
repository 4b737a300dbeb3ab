import type { Engine } from '../engine/engine.ts'
import type { ToFrame } from '../inPage/wire.ts'
import type { NativeWindow } from '../windows/nativeWindow.ts'
import type { Departure } from './departure.ts'
import type { FileNames } from './fileNames.ts'
import type { FrameStep } from './frameSteps.ts'
import type { Frames } from './frames.ts'
import type { Initiators } from './initiators.ts'
import type { LivePage, LivePages } from './livePage.ts'
import type { PageOptions, PageView } from './pageView.ts'
import type { PermissionOverrides } from './permissionOverrides.ts'
import type { Questions } from './questions.ts'
import type { GuestTargets } from './targets.ts'

/** Gives the page of the engine that a page starts with; `standing` is what its first document must know. */
export type MakeLivePage = (standing: ReadonlyMap<string, ToFrame>) => Promise<LivePage>

/** What a page of the program's own stands in place of: to the user, both are one page. */
export interface Original {
  url: string
  /** It could not be had. */
  isMissing: boolean
}

/** What all pages share. */
export interface PageContext {
  engine: Engine
  targets: GuestTargets
  livePages: LivePages
  originalOf(url: string): Original | undefined
  mayBePosted: Initiators['mayBePosted']
  questions: Questions
  permissionOverrides: PermissionOverrides
  findScript: string
  sandboxedScript: string
  create(options: PageOptions, make?: MakeLivePage): PageView
  withHiddenPage<Result>(partition: string, work: (page: PageView) => Promise<Result>): Promise<Result>
  /** By frame, as every request names one. A page that has moved or closed is listed until its old guest ends. */
  owners: Map<string, { page: PageView; frames: Frames }>
  /** By the id of each page's top frame. */
  departures: Map<string, Departure>
  fileNames: FileNames
  /** The frames of pages that may not go everywhere, each with its page's rule. */
  fences: Map<string, (url: string) => boolean>
  frameListeners: Set<(page: PageView, step: FrameStep) => void>
  /** A window shows pages from now on. */
  welcome(window: NativeWindow): void
}
