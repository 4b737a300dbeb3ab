import type { HeaderList, PageRequest, Verdict } from '../../../platform/requests.ts'
import { hasHostPermission } from '../api/access.ts'
import type { Extension } from '../extension.ts'

/** A request of a normal tab, in the words of the extension API. */
export interface RequestDetails {
  requestId: string
  url: string
  method: string
  type: string
  /** -1 for a site's worker. */
  tabId: number
  frameId: number
  parentFrameId: number
  /** The origin of the document that asks. */
  initiator?: string
}

/** What extensions make of a request or of an answer. */
export interface Decision {
  cancel?: boolean
  redirectUrl?: string
  headers?: HeaderList
  authCredentials?: { username: string; password: string }
  /** Who redirects: only its own files may be the target. */
  by?: Extension
}

export const SEND: Verdict = { action: 'send' }

export const listOf = (headers: PageRequest['headers']): HeaderList =>
  Object.entries(headers).map(([name, value]) => ({ name, value }))

/** A file needs a permission for the page that asks as well. */
export const mayTouch = (ext: Extension, { url, type, initiator }: RequestDetails): boolean =>
  url.startsWith(ext.url) ||
  (hasHostPermission(ext, url) &&
    (type.endsWith('_frame') || !initiator || hasHostPermission(ext, `${initiator}/`)))
