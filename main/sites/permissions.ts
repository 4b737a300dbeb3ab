import { join } from 'node:path'
import { KEYS, type PermissionKey, SETTINGS } from '../../messages/sites/permissions.ts'
import { originOf } from '../../messages/sites/siteData.ts'
import { platform } from '../../platform/index.ts'
import { CHECKED, type CheckedPermission } from '../../platform/pageWorld/wire.ts'
import { handle } from '../../platform/router.ts'
import { getTabIDFromWebContents } from '../tabs/viewManager.ts'
import { refuse } from '../util/answers.ts'
import { userDataPath } from '../util/program.ts'
import { sendToAllWindows } from '../windows/windows.ts'
import { type DecisionStore, openDecisions } from './decisions.ts'
import { managePermissions, type PermissionManager } from './permissionManager.ts'

const KEY_OF_CHECK: Record<CheckedPermission, PermissionKey> = {
  notifications: 'notifications',
  camera: 'camera',
  microphone: 'microphone',
  geolocation: 'geolocation',
  'clipboard-read': 'clipboard',
  midi: 'midi',
  'pointer-lock': 'pointerLock',
}

export let decisions: DecisionStore
export let sitePermissions: PermissionManager

const isOrigin = (value: unknown) => value !== null && originOf(value) === value

function tellEngine(origin: string): void {
  if (!isOrigin(origin)) return
  for (const name of CHECKED) {
    platform.pages.setPermission(origin, name, sitePermissions.stateForEngine(origin, KEY_OF_CHECK[name]))
  }
}

/** Removes the decisions made at this time or later, and gives their number. */
export function clearDecisionsSince(since: number): number {
  const made = decisions
    .listPermissions()
    .sites.flatMap(({ origin, perms }) =>
      KEYS.filter(key => (perms[key]?.at ?? -Infinity) >= since).map(key => ({ origin, key })),
    )
  for (const { origin, key } of made) sitePermissions.setDecision(origin, key, 'default')
  return made.length
}

const list = () => ({ ok: true as const, ...decisions.listPermissions() })

/** What sites may use: camera, microphone, notifications and the like. */
export function initialize(): void {
  decisions = openDecisions(join(userDataPath, 'sitePermissions.json'))
  sitePermissions = managePermissions(decisions, {
    tabIdOf: getTabIDFromWebContents,
    onRecords: records => sendToAllWindows('updatePermissions', records),
    onSiteChange: tellEngine,
  })
  for (const { origin } of decisions.listPermissions().sites) tellEngine(origin)

  platform.pages.answer('permission', sitePermissions.request)
  platform.pages.answer('permissionCheck', (page, name, origin) =>
    sitePermissions.check(page, origin, KEY_OF_CHECK[name]),
  )
  handle('permissionGranted', sitePermissions.grant)
  handle('getPermissions', sitePermissions.records)

  handle('site:permissions', list)
  handle('site:setPermission', ({ origin, key, setting }) => {
    if (!isOrigin(origin)) return refuse('bad origin')
    if (!KEYS.includes(key)) return refuse('bad permission')
    if (setting !== 'default' && !SETTINGS.includes(setting)) return refuse('bad setting')
    sitePermissions.setDecision(origin, key, setting)
    return list()
  })
  handle('site:resetPermissions', origin => {
    if (!isOrigin(origin)) return refuse('bad origin')
    for (const key of KEYS) sitePermissions.setDecision(origin, key, 'default')
    return list()
  })
}
