import { fromWindow } from '../define.ts'

/** What a site may be allowed or refused, in the order in which it is shown. */
export const KEYS = [
  'notifications',
  'camera',
  'microphone',
  'geolocation',
  'clipboard',
  'midi',
  'pointerLock',
  'popups',
] as const
export type PermissionKey = (typeof KEYS)[number]

export const SETTINGS = ['allow', 'block'] as const
export type Setting = (typeof SETTINGS)[number]

export type Defaults = Record<PermissionKey, Setting | 'ask'>

/** What happens to a site without a decision. */
export const DEFAULTS: Defaults = {
  notifications: 'ask',
  camera: 'ask',
  microphone: 'ask',
  geolocation: 'block',
  clipboard: 'block',
  midi: 'block',
  pointerLock: 'ask',
  popups: 'allow',
}

/** The decisions about one origin, each with its time in ms. */
export type Decisions = Partial<Record<PermissionKey, { setting: Setting; at: number }>>

export type MediaType = 'video' | 'audio'

export interface PermissionDetails {
  /** Such as "https://example.com". */
  requestingUrl: string
  isMainFrame: boolean
  /** Of a request for "media". */
  mediaTypes?: MediaType[]
}

const KEY_OF = new Map<string, PermissionKey>([
  ['notifications', 'notifications'],
  ['geolocation', 'geolocation'],
  ['clipboard-read', 'clipboard'],
  ['midi', 'midi'],
  ['midiSysex', 'midi'],
  ['pointerLock', 'pointerLock'],
])

/** The keys that decide on a request; none for what no site can be allowed. */
export function keysFor(
  permission: string,
  { mediaTypes = [] }: Pick<PermissionDetails, 'mediaTypes'> = {},
): PermissionKey[] {
  const keys: (PermissionKey | undefined | false)[] =
    permission === 'media'
      ? [mediaTypes.includes('video') && 'camera', mediaTypes.includes('audio') && 'microphone']
      : [KEY_OF.get(permission)]
  return keys.filter(key => typeof key === 'string')
}

/** What a page waits for, or was granted. */
export interface PermissionRecord {
  permissionId: number
  /** Absent for a page that is no tab's. */
  tabId?: string
  /** The host name alone. */
  origin: string
  permission: string
  details: PermissionDetails
  granted?: true
}

export const permissionMessages = {
  permissionGranted: fromWindow<number>(),
  /** For a window that has missed the last `updatePermissions`. */
  getPermissions: fromWindow<void, PermissionRecord[]>(),
}

export interface PermissionNotices {
  /** All records, the pending ones first. */
  updatePermissions: PermissionRecord[]
}
