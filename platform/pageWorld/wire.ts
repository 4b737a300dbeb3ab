import type { MediaType } from '../../messages/sites/permissions.ts'

/**
 * What the layer's script in the page's own world and the isolated one of the top frame say to each other: JSON texts in
 * events of the top window. The page could imitate each of them.
 */

export type { MediaType }

/** As `navigator.permissions` names them. */
export const CHECKED = [
  'notifications',
  'camera',
  'microphone',
  'geolocation',
  'clipboard-read',
  'midi',
  'pointer-lock',
] as const
export type CheckedPermission = (typeof CHECKED)[number]

/** What the main process answers. */
export type PageAsk =
  { kind: 'check'; name: CheckedPermission } | { kind: 'notifications' } | { kind: 'pointerLock' }

export type FromWorld =
  | { type: 'ask'; id: number; ask: PageAsk }
  /** The frame that asked goes away. */
  | { type: 'withdraw'; id: number }
  /** A request for devices begins, and with no `mediaTypes` it has ended. */
  | { type: 'media'; id: number; mediaTypes?: MediaType[] }
  /** The page wants its position once. */
  | { type: 'location' }
  | { type: 'unlockPointer' }
  /** The page's note to itself in the entry of the history with this key, as JSON; at once when `tellState` asks for it. */
  | { type: 'entryState'; key: string; json?: string | undefined }

/** An event of mouse or keyboard while the window holds the pointer for a page. */
export interface LockedInput {
  type: string
  init: WheelEventInit & KeyboardEventInit
}

export type ToWorld =
  | { type: 'answer'; id: number; value: unknown }
  | { type: 'lockedInput'; input: LockedInput }
  | { type: 'pointerFreed' }
  | { type: 'tellState' }

export interface WorldStart {
  /** Begins the names of the events. Drawn anew at each start, so that no page knows what to listen for. */
  channel: string
  isPrivate: boolean
}

export const WORLD_START = 'corvellaWorldStart'
