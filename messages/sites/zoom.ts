import { fromWindow, type Outcome } from '../define.ts'

export interface ZoomState {
  /** Null for a page that is not of the web. */
  host: string | null
  factor: number
  private?: boolean
  /** The host has a stored factor. */
  saved?: boolean
}

export const isSameFactor = (one: number, other: number): boolean => Math.abs(one - other) <= 0.001

export const zoomMessages = {
  /** By the tab's id. */
  'zoom:get': fromWindow<string, Outcome<ZoomState>>(),
}

export interface ZoomNotices {
  /** The host whose zoom was changed or applied. */
  corvZoomChanged: string
}
