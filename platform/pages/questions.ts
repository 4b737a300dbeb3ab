import type { PermissionDetails } from '../../messages/sites/permissions.ts'
import type { CheckedPermission } from '../pageWorld/wire.ts'
import { withinLimit } from '../timeLimit.ts'
import type { ScriptedDocument } from './frames.ts'
import type { PageView } from './pageView.ts'

/**
 * What a page asks and the program answers. Each question has one handler; without one, when it fails, or when it
 * takes too long, the page gets the refusal.
 */
export interface PageQuestions {
  /** alert, confirm, prompt. The page stands still meanwhile. */
  dialog(page: PageView, dialog: PageDialog): Answer<DialogAnswer | undefined>
  /** Whether what covers the page in its tab has unsaved work. */
  hasUnsavedCover(page: PageView): Answer<boolean>
  /** The documents of what covers the page, its own first. They are searched and printed in the page's place. */
  coverDocuments(page: PageView): Answer<ScriptedDocument[]>
  /**
   * The page has unsaved work and is about to be replaced by another one: may it go? It goes if nobody answers. The
   * signal fires when somebody else has answered.
   */
  leave(page: PageView, signal: AbortSignal): Answer<boolean>
  /** A reload would send the form again that brought the page: may it? */
  resend(page: PageView): Answer<boolean>
  permission(page: PageView, request: PermissionRequest): Answer<boolean>
  /** What a request of the page would come to, without making one. */
  permissionCheck(page: PageView, name: CheckedPermission, origin: string): Answer<PermissionState>
  download(page: PageView, url: string): Answer<boolean>
  /** Call `adopt` to allow the window; every other end refuses it. */
  newWindow(page: PageView, request: NewWindowRequest): Answer<void>
  /** A link to another program, such as `mailto:`. The page stays where it is. */
  otherApplication(page: PageView, url: string): Answer<void>
}

type Answer<Value> = Value | Promise<Value>

export interface PageDialog {
  type: 'alert' | 'confirm' | 'prompt'
  message: string
  defaultText: string
  /** The frame that asks. */
  url: string
}

export interface DialogAnswer {
  isAccepted: boolean
  text?: string
}

export interface PermissionRequest {
  /** Such as "media", "geolocation", "fullscreen", "clipboard-read". */
  permission: string
  details: PermissionDetails
  /** The page waits no longer: it has its answer, or the refusal at the end of the time limit. */
  signal: AbortSignal
}

export interface NewWindowRequest {
  url: string
  disposition: 'foreground-tab' | 'background-tab' | 'new-window'
  /** The page asked for a window of its own with a size or other features: a pop-up, not a link. */
  hasFeatures: boolean
  /** The opener can write into the window until the address has loaded. */
  hasOpener: boolean
  size: { width: number; height: number } | undefined
  /** Makes the page's new window a page of ours, which keeps its opener. It is there at once and loads meanwhile. */
  adopt(): PageView
}

/** What a page asks to have, beyond showing and keeping its own work. */
const WISHES: readonly (keyof PageQuestions)[] = [
  'permission',
  'permissionCheck',
  'download',
  'newWindow',
  'otherApplication',
]

/** A question may wait for the user, but no page stands still for ever. */
const LIMIT = 600_000

export class Questions {
  readonly #handlers: Partial<PageQuestions> = {}

  answer<Name extends keyof PageQuestions>(name: Name, handler: PageQuestions[Name]): void {
    this.#handlers[name] = handler
  }

  async ask<Name extends keyof PageQuestions>(
    name: Name,
    refusal: Awaited<ReturnType<PageQuestions[Name]>>,
    ...args: Parameters<PageQuestions[Name]>
  ): Promise<Awaited<ReturnType<PageQuestions[Name]>>> {
    const handler = this.#handlers[name] as ((...args: unknown[]) => typeof refusal) | undefined
    const [page] = args
    if (!handler || page.isUnattended || (page.isConfined && WISHES.includes(name))) return refusal
    try {
      return await withinLimit(handler(...args), LIMIT, refusal)
    } catch (error) {
      console.error(`A page's question (${name}) could not be answered:`, error)
      return refusal
    }
  }
}
