import {
  DEFAULTS,
  keysFor,
  type PermissionDetails,
  type PermissionKey,
  type PermissionRecord,
  type Setting,
} from '../../messages/sites/permissions.ts'
import { originOf } from '../../messages/sites/siteData.ts'
import { TAB_PARTITION } from '../../messages/tabs/pages.ts'
import type { PageView } from '../../platform/pages/pageView.ts'
import type { PermissionRequest } from '../../platform/pages/questions.ts'
import { neighbours } from '../neighbours.ts'
import type { DecisionStore } from './decisions.ts'

/** What needs no question in any frame: it ends with a key press, or is the site's own storage. */
const HARMLESS = ['fullscreen', 'filesystem']
/** What the user is asked for. All else is refused unless the site's settings allow it. */
const PROMPTED = ['media', 'notifications', 'pointerLock']

const STATES = { allow: 'granted', block: 'denied', ask: 'prompt' } as const

interface Entry extends PermissionRecord {
  page: PageView
  keys: PermissionKey[]
  /** Of the requests that wait for it, while it is pending. */
  answers: ((isAllowed: boolean) => void)[]
}

export interface PermissionHooks {
  tabIdOf(page: PageView): string | undefined
  onRecords(records: PermissionRecord[]): void
  /** What this origin may use has changed, for some page at least. */
  onSiteChange(origin: string): void
}

export type PermissionManager = ReturnType<typeof managePermissions>

/** Only the pages of normal tabs read and write the stored decisions. */
const storedOrigin = (page: PageView, url: string) =>
  page.partition === TAB_PARTITION ? originOf(url) : null

const originAsking = ({ details }: Entry) => details.requestingUrl

/** Answers what pages ask to use: by the stored decisions, by what the user granted a moment ago, or by asking. */
export function managePermissions(decisions: DecisionStore, hooks: PermissionHooks) {
  let pendingPermissions: Entry[] = []
  let grantedPermissions: Entry[] = []
  let nextPermissionId = 1
  const watched = new WeakSet<PageView>()

  const records = (): PermissionRecord[] =>
    [...pendingPermissions, ...grantedPermissions].map(({ page, keys, answers, ...record }) => record)

  /** A grant covers its own origin in its own partition, and nothing else. */
  const isSameSite = (entry: Entry, page: PageView, origin: string) =>
    entry.page.partition === page.partition && originAsking(entry) === origin

  const covers = (entry: Entry, keys: PermissionKey[]) => keys.every(key => entry.keys.includes(key))

  function decide(page: PageView, origin: string, keys: PermissionKey[]): Setting | null {
    const stored = decisions.decide(storedOrigin(page, origin), keys)
    const isGranted = grantedPermissions.some(entry => isSameSite(entry, page, origin) && covers(entry, keys))
    return stored ?? (isGranted ? 'allow' : null)
  }

  /** Those that wait are refused. */
  function drop(matches: (entry: Entry) => boolean): void {
    const dropped = [...pendingPermissions, ...grantedPermissions].filter(matches)
    if (dropped.length === 0) return
    pendingPermissions = pendingPermissions.filter(entry => !dropped.includes(entry))
    grantedPermissions = grantedPermissions.filter(entry => !dropped.includes(entry))
    for (const entry of dropped) {
      if (entry.granted) hooks.onSiteChange(originAsking(entry))
      for (const answer of entry.answers) answer(false)
    }
    hooks.onRecords(records())
  }

  function newEntry(page: PageView, { permission, details }: PermissionRequest): Entry {
    if (!watched.has(page)) {
      watched.add(page)
      const removePermissionsForContents = () => drop(entry => entry.page === page)
      page.on('document-gone', removePermissionsForContents).on('destroyed', removePermissionsForContents)
    }
    return {
      permissionId: nextPermissionId++,
      tabId: hooks.tabIdOf(page),
      origin: new URL(details.requestingUrl).hostname,
      permission,
      details,
      page,
      keys: keysFor(permission, details),
      answers: [],
    }
  }

  function rememberGrant(page: PageView, url: string, permission: string, details: PermissionDetails): void {
    const origin = storedOrigin(page, url)
    if (!origin) return
    for (const key of keysFor(permission, details)) decisions.setDecision(origin, key, 'allow')
    hooks.onSiteChange(origin)
  }

  function prompt(page: PageView, request: PermissionRequest, answer: (isAllowed: boolean) => void): void {
    const { permission, details, signal } = request
    const { requestingUrl } = details
    const keys = keysFor(permission, details)
    const isCovered = decide(page, requestingUrl, keys) === 'allow'
    if (neighbours.corvApps?.askPermission(page, request, answer, isCovered)) return

    // A site that asks before every notification, or at every click, shows one button.
    const isRepeated = (entry: Entry) =>
      entry.permission === permission &&
      (permission === 'notifications' ? isSameSite(entry, page, requestingUrl) : entry.page === page)

    // Each frame of a page can ask for devices. Their buttons would cover the tab, and take a click that is meant for it.
    const twin = pendingPermissions.find(
      entry => permission === 'media' && entry.page === page && String(entry.keys) === String(keys),
    )

    if (isCovered) {
      answer(true)
      if (grantedPermissions.some(entry => entry.page === page && covers(entry, keys))) return
      grantedPermissions.push({ ...newEntry(page, request), granted: true })
    } else if (twin) {
      twin.answers.push(answer)
      return
    } else if (permission !== 'media' && pendingPermissions.some(isRepeated)) {
      answer(false)
      return
    } else {
      const entry = { ...newEntry(page, request), answers: [answer] }
      pendingPermissions.push(entry)
      signal.addEventListener('abort', () => drop(each => each === entry))
    }
    hooks.onRecords(records())
  }

  return {
    records,
    rememberGrant,

    request(page: PageView, request: PermissionRequest): boolean | Promise<boolean> {
      const { permission, details } = request
      if (HARMLESS.includes(permission)) return true
      if (!details.isMainFrame || page.isDestroyed) return false
      if (permission === 'clipboard-sanitized-write') return true
      const keys = keysFor(permission, details)
      if (keys.length === 0 || !URL.canParse(details.requestingUrl)) return false
      const decision = decide(page, details.requestingUrl, keys)
      if (decision === 'block' || !PROMPTED.includes(permission)) return decision === 'allow'
      return new Promise(answer => prompt(page, request, answer))
    },

    check(page: PageView, origin: string, key: PermissionKey): PermissionState {
      return STATES[decide(page, origin, [key]) ?? DEFAULTS[key]]
    },

    /** What the engine is to hold for an origin. A private tab can show notifications in no other way. */
    stateForEngine(origin: string, key: PermissionKey): PermissionState {
      const isLent =
        key === 'notifications' &&
        grantedPermissions.some(entry => originAsking(entry) === origin && covers(entry, [key]))
      return STATES[decisions.decide(origin, [key]) ?? (isLent ? 'allow' : DEFAULTS[key])]
    },

    grant(permissionId: number): void {
      const entry = pendingPermissions.find(each => each.permissionId === permissionId)
      if (!entry) return
      pendingPermissions = pendingPermissions.filter(each => each !== entry)
      grantedPermissions.push({ ...entry, answers: [], granted: true })
      rememberGrant(entry.page, originAsking(entry), entry.permission, entry.details)
      hooks.onSiteChange(originAsking(entry))
      for (const answer of entry.answers) answer(true)
      hooks.onRecords(records())
    },

    /** Stores the user's choice. Any but "allow" also ends what the origin's normal tabs hold or wait for. */
    setDecision(origin: string, key: PermissionKey, setting: Setting | 'default'): void {
      decisions.setDecision(origin, key, setting)
      if (setting !== 'allow') {
        drop(entry => storedOrigin(entry.page, originAsking(entry)) === origin && entry.keys.includes(key))
      }
      hooks.onSiteChange(origin)
    },

    popupBlocked: (page: PageView): boolean =>
      decisions.decide(storedOrigin(page, page.url), ['popups']) === 'block',
  }
}
