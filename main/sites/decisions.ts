import { isRecord } from '../../messages/define.ts'
import {
  DEFAULTS,
  type Decisions,
  KEYS,
  type PermissionKey,
  SETTINGS,
  type Setting,
} from '../../messages/sites/permissions.ts'
import { originOf, type PermissionList } from '../../messages/sites/siteData.ts'
import { openStore } from '../util/store.ts'

/** What the user has allowed or blocked, by origin. */
export interface DecisionStore {
  of(origin: string | null): Decisions
  /** "block" when any of the keys is blocked, "allow" when all are allowed. */
  decide(origin: string | null, keys: readonly PermissionKey[]): Setting | null
  setDecision(origin: string, key: PermissionKey, setting: Setting | 'default'): void
  listPermissions(): PermissionList
}

function readDecisions(stored: unknown): Decisions {
  const decisions: Decisions = {}
  if (!isRecord(stored)) return decisions
  for (const key of KEYS) {
    const decision = stored[key]
    if (!isRecord(decision)) continue
    const setting = SETTINGS.find(each => each === decision.setting)
    if (setting) decisions[key] = { setting, at: Number.isFinite(decision.at) ? Number(decision.at) : 0 }
  }
  return decisions
}

const isEmpty = (decisions: Decisions) => Object.keys(decisions).length === 0

interface Stored {
  version: 1
  sites: Record<string, Decisions>
}

function read(stored: unknown): Stored | undefined {
  if (!isRecord(stored) || !isRecord(stored.sites)) return undefined
  const sites = Object.entries(stored.sites)
    .map(([origin, decisions]) => [origin, readDecisions(decisions)] as const)
    .filter(([origin, decisions]) => originOf(origin) === origin && !isEmpty(decisions))
  return { version: 1, sites: Object.fromEntries(sites) }
}

export function openDecisions(file: string): DecisionStore {
  const store = openStore<Stored>({
    file,
    read,
    empty: () => ({ version: 1, sites: {} }),
    onError: error => console.warn('[siteData] could not save site permissions', error.message),
  })
  const { sites } = store.value
  const of = (origin: string | null): Decisions => (origin && sites[origin]) || {}

  return {
    of,
    decide(origin, keys) {
      const settings = keys.map(key => of(origin)[key]?.setting)
      if (settings.includes('block')) return 'block'
      return keys.length > 0 && settings.every(setting => setting === 'allow') ? 'allow' : null
    },
    setDecision(origin, key, setting) {
      const decisions = of(origin)
      if (setting === 'default') delete decisions[key]
      else decisions[key] = { setting, at: Date.now() }
      if (isEmpty(decisions)) delete sites[origin]
      else sites[origin] = decisions
      store.save()
    },
    listPermissions: () => ({
      keys: KEYS,
      defaults: DEFAULTS,
      sites: Object.keys(sites)
        .sort()
        .map(origin => ({ origin, perms: of(origin) })),
    }),
  }
}
