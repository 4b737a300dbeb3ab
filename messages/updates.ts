import { fromWindow } from './define.ts'

/** A release, as the update feed describes it. Every link is on the feed's own origin. */
export interface Update {
  version: string
  /** In milliseconds since 1970. */
  releaseTime: number
  releaseHeadline: string
  releaseNotes: string | null
  downloadPage: string | null
  /** A security update. */
  critical: boolean
  downloadUrl: string | null
  downloadSize: number
  /** The share of all profiles, from 0 to 1, that the automatic check offers it to. */
  availabilityPercent: number | null
}

/** Where the user has chosen to read on, if anywhere. */
type PageToOpen = string | null

export const updateMessages = {
  'updates:stored': fromWindow<void, Update | null>(),
  /** Asks the feed now and tells the user the result. */
  'updates:checkNow': fromWindow<void, PageToOpen>(),
  /** Offers the stored update. */
  'updates:offer': fromWindow<void, PageToOpen>(),
}

export interface UpdateNotices {
  'updates:changed': Update | null
}
