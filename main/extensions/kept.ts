import { join } from 'node:path'
import { isRecord } from '../../messages/define.ts'
import { recordsOf, textsOf } from '../../platform/extensions/manifest.ts'
import { asRecord } from '../util/json.ts'
import { userDataPath } from '../util/program.ts'
import { openStore, type Store } from '../util/store.ts'
import { textOr } from './manifest.ts'

type Entries = Record<string, unknown>[]

/** What an extension expects to find again at the next start, and the engine forgets or never had. */
export interface Kept {
  /** That was loaded last; absent for one that never ran. */
  version?: string
  menuItems: Entries
  registeredScripts: Entries
  alarms: Entries
  dynamicRules: Entries
  /** Absent while the manifest's choice holds. */
  enabledRulesets?: string[]
  /** By their rule set. */
  disabledRules: Record<string, unknown>
}

export const nothingKept = (): Kept => read({})

function read(stored: Record<string, unknown>): Kept {
  return {
    version: textOr(stored.version, undefined),
    menuItems: recordsOf(stored.menuItems),
    registeredScripts: recordsOf(stored.registeredScripts),
    alarms: recordsOf(stored.alarms),
    dynamicRules: recordsOf(stored.dynamicRules),
    enabledRulesets: stored.enabledRulesets ? textsOf(stored.enabledRulesets) : undefined,
    disabledRules: asRecord(stored.disabledRules),
  }
}

const stores = new Map<string, Store<Kept>>()

const keptFile = (id: string): string => join(userDataPath, 'Extension State', `${id}.json`)

export function keptBy(id: string): Store<Kept> {
  const options = {
    file: keptFile(id),
    empty: nothingKept,
    read: (stored: unknown) => (isRecord(stored) ? read(stored) : undefined),
  }
  if (!stores.has(id)) stores.set(id, openStore(options))
  return stores.get(id)!
}
