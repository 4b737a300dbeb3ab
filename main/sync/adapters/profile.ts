import { isDeepStrictEqual } from 'node:util'
import type { Outcome } from '../../../messages/define.ts'
import type { ProfileLook } from '../../../messages/profiles.ts'
import { RULES } from '../collections/index.ts'
import { normProfile } from '../collections/profile.ts'
import type { Adapter, StoreState } from '../records.ts'

export interface ProfileStore {
  /** Nothing while the list of profiles can't be read. */
  getLook(): Promise<ProfileLook | null>
  setLook(look: unknown): Promise<Outcome>
  /** When the profile's entry was made; nothing while it has none. */
  listedSince(): Promise<string | null>
}

/** Before it has an entry, a profile has a look that nobody chose. */
const UNLISTED: StoreState = { id: 'unlisted', changes: 0 }

export function createProfileAdapter({ getLook, setLook, listedSince }: ProfileStore): Adapter {
  async function store(): Promise<StoreState[]> {
    const id = await listedSince()
    return id === null ? [UNLISTED] : [UNLISTED, { id, changes: 0 }]
  }

  return {
    ...RULES.profile,
    async snapshot() {
      const look = normProfile(await getLook())
      return look && { L: new Map([['look', look]]), store: await store() }
    },
    async apply([change]) {
      if (!change) return { written: new Map() }
      if (change.deleted) return { written: new Map([['look', { seen: false }]]) }
      if (!isDeepStrictEqual(normProfile(await getLook()), change.local)) return { written: new Map() }
      const result = await setLook(change.v)
      if (!result.ok) throw new Error(`profile update failed: ${result.error || 'unknown'}`)
      // The own avatar stays where this computer lacks the other one.
      const readback = normProfile(await getLook())
      return { written: new Map([['look', { seen: true, readback }]]), store: (await store()).at(-1) }
    },
  }
}
