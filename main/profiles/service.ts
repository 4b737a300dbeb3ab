import { mkdirSync, rmSync } from 'node:fs'
import { COLORS, DEFAULT_COLOR, GUEST_COLOR, isColor } from '../../ext/profiles/colors.ts'
import { nextDefaultName } from '../../ext/profiles/names.ts'
import type { Outcome } from '../../messages/define.ts'
import type {
  Avatar,
  CurrentProfile,
  ProfileEntry,
  ProfileLook,
  ProfilesAnswer,
} from '../../messages/profiles.ts'
import { swallow } from '../../platform/debug.ts'
import { isProfileId, type Profile, profileFolder } from '../startup/profile.ts'
import { refuse } from '../util/answers.ts'
import { asRecord } from '../util/json.ts'
import { cleanName, entryOf, isDefaultName, type Registry } from './entries.ts'
import { type FolderAside, moveAside, newId } from './folders.ts'
import type { ProfileRegistry } from './registry.ts'

export interface ServiceOptions {
  /** The profile of this process. */
  own: Profile
  registry: ProfileRegistry
  listAvatars(): Avatar[]
  /** Starts a browser with these arguments; fails with the reason when it does not start. */
  launch(args: string[]): Promise<void>
  /** Whether a browser runs in this folder. */
  isRunning(folder: string): Promise<boolean>
  focusCurrentWindow(): void
}

export type ProfileService = ReturnType<typeof createProfileService>

const OK = { ok: true } as const

export const failure = (what: string, error: unknown): { ok: false; error: string } =>
  refuse(`${what}: ${(error as Error).message}`)

const NOT_FOR_GUESTS = refuse('Guests cannot change profiles')
const UNKNOWN = refuse('Unknown profile')
const NO_NAME = refuse('Give the profile a name')
const NO_COLOR = refuse('Pick a color from the list')
const NO_AVATAR = refuse('That avatar is not available')

/** What can be asked of the profiles. Every argument is checked, and a refusal is an answer, not an error. */
export function createProfileService(options: ServiceOptions) {
  const { own, registry, listAvatars } = options
  /** A guest's address is written nowhere. */
  let guestEmail: string | null = null

  const avatarOk = (avatar: unknown): avatar is string | null =>
    avatar === null || listAvatars().some(({ file }) => file === avatar)

  const ownEntry = ({ profiles }: Registry) => profiles.find(({ id }) => id === own.id)

  /** A profile that was started by its id alone is listed from its first change on. */
  function listedOwnEntry(reg: Registry, name: string): ProfileEntry {
    if (!ownEntry(reg)) reg.profiles.push(entryOf(own.id, { name }))
    return ownEntry(reg)!
  }

  function currentProfile(reg: Registry): CurrentProfile {
    if (!own.isGuest) return { ...(ownEntry(reg) ?? entryOf(own.id)), isGuest: false }
    return { ...entryOf('guest', { name: 'Guest', color: GUEST_COLOR, email: guestEmail }), isGuest: true }
  }

  /** Never fails: a window must show something. */
  async function readOrRecall(): Promise<{ reg: Registry; fresh: boolean }> {
    try {
      return await registry.readRegistry()
    } catch (error) {
      console.warn('profiles:', (error as Error).message)
      return { reg: registry.lastGoodRegistry ?? { profiles: [] }, fresh: false }
    }
  }

  async function checkListed(id: string): Promise<Outcome> {
    const read = await registry.readRegistry().catch(swallow)
    if (!read) return refuse('The profile list is busy. Try again in a moment.')
    return read.reg.profiles.some(entry => entry.id === id) ? OK : UNKNOWN
  }

  async function launch(args: string[], whatFailed: string): Promise<Outcome> {
    try {
      await options.launch(args)
      return OK
    } catch (error) {
      console.warn('profiles: launch failed', (error as Error).message)
      return failure(whatFailed, error)
    }
  }

  const argsFor = (id: string, signIn = false) => [
    ...(id === 'default' ? [] : [`--profile=${id}`]),
    ...(signIn ? ['--profile-signin'] : []),
  ]

  const save = (change: (reg: Registry) => Outcome): Promise<Outcome> =>
    registry.mutate(change).catch(error => failure('Could not save the profile', error))

  async function addEntry(name: unknown, color: unknown, avatar: string | null): Promise<ProfileEntry> {
    let folder: string | undefined
    try {
      return await registry.mutate(reg => {
        const unused = COLORS.find(({ value }) => !reg.profiles.some(entry => entry.color === value))
        const entry = entryOf(newId(name, reg, own.base), {
          name: cleanName(name) || nextDefaultName(reg.profiles),
          color: color ?? unused?.value ?? DEFAULT_COLOR,
          avatar,
        })
        mkdirSync(profileFolder(own.base, entry.id), { recursive: true, mode: 0o700 })
        folder = profileFolder(own.base, entry.id)
        reg.profiles.push(entry)
        return entry
      })
    } catch (error) {
      if (folder) rmSync(folder, { recursive: true, force: true })
      throw error
    }
  }

  async function remove(id: unknown): Promise<Outcome> {
    if (own.isGuest) return NOT_FOR_GUESTS
    if (!isProfileId(id)) return UNKNOWN
    if (id === 'default') return refuse('The main profile cannot be deleted')
    if (id === own.id) return refuse('Switch to another profile before deleting this one')
    const listed = await checkListed(id)
    if (!listed.ok) return listed
    if (await options.isRunning(profileFolder(own.base, id))) {
      return refuse('That profile is open. Close its windows first, then delete it.')
    }
    let aside: FolderAside | undefined
    try {
      aside = await moveAside(own.base, id)
    } catch {
      return refuse('That profile is still in use. Close its windows first, then delete it.')
    }
    try {
      await registry.mutate(reg => {
        reg.profiles = reg.profiles.filter(entry => entry.id !== id)
      })
    } catch (error) {
      await aside?.putBack()
      return failure('Could not update the profile list', error)
    }
    await aside?.remove()
    return OK
  }

  return {
    remove,

    current: async (): Promise<CurrentProfile> =>
      currentProfile(own.isGuest ? { profiles: [] } : (await readOrRecall()).reg),

    async get(): Promise<ProfilesAnswer> {
      const { reg, fresh } = await readOrRecall()
      if (fresh && !own.isGuest) {
        await registry
          .mutate(() => {})
          .catch(error => console.warn('profiles: cannot write the registry', error))
      }
      return {
        current: currentProfile(reg),
        profiles: own.isGuest ? reg.profiles.map(entry => ({ ...entry, email: null })) : reg.profiles,
        colors: [...COLORS],
        avatars: listAvatars(),
      }
    },

    async create(wanted: unknown): Promise<Outcome<{ profile: ProfileEntry }>> {
      if (own.isGuest) return NOT_FOR_GUESTS
      const { name, color = null, signIn, ...rest } = asRecord(wanted)
      const avatar = rest.avatar || null
      if (color !== null && !isColor(color)) return NO_COLOR
      if (!avatarOk(avatar)) return NO_AVATAR
      let profile: ProfileEntry
      try {
        profile = await addEntry(name, color, avatar)
      } catch (error) {
        return failure('Could not create the profile', error)
      }
      const launched = await launch(argsFor(profile.id, Boolean(signIn)), 'Could not create the profile')
      if (launched.ok) return { ok: true, profile }
      // Else each further try would add one more.
      await remove(profile.id)
      return launched
    },

    async update(change: unknown): Promise<Outcome> {
      if (own.isGuest) return NOT_FOR_GUESTS
      const { id, name, color, ...rest } = asRecord(change)
      const avatar = rest.avatar === '' ? null : rest.avatar
      if (!isProfileId(id)) return UNKNOWN
      if (name !== undefined && !cleanName(name)) return NO_NAME
      if (color !== undefined && !isColor(color)) return NO_COLOR
      if (avatar !== undefined && !avatarOk(avatar)) return NO_AVATAR
      return save(({ profiles }) => {
        const entry = profiles.find(entry => entry.id === id)
        if (!entry) return UNKNOWN
        if (name !== undefined) entry.name = cleanName(name)
        if (color !== undefined) entry.color = color
        if (avatar !== undefined) entry.avatar = avatar
        return OK
      })
    },

    async open(id: unknown): Promise<Outcome> {
      if (!isProfileId(id) || id === 'guest') return UNKNOWN
      if (id === own.id) {
        options.focusCurrentWindow()
        return OK
      }
      const listed = id === 'default' ? OK : await checkListed(id)
      return listed.ok ? launch(argsFor(id), 'Could not open the profile') : listed
    },

    openGuest: (): Promise<Outcome> => launch(['--guest'], 'Could not open a guest window'),

    async getLook(): Promise<ProfileLook | null> {
      const read = own.isGuest ? undefined : await registry.readRegistry().catch(swallow)
      if (!read) return null
      const { name, color, avatar } = currentProfile(read.reg)
      return { name, color, avatar }
    },

    async listedSince(): Promise<string | null> {
      const read = await registry.readRegistry().catch(swallow)
      // Without a file, the main profile's entry is made anew each time.
      return (read && !read.fresh && ownEntry(read.reg)?.createdAt) || null
    },

    /** An avatar that this computer lacks leaves the own one as it is. */
    async setLook(look: unknown): Promise<Outcome> {
      if (own.isGuest) return NOT_FOR_GUESTS
      const { name, color, ...rest } = asRecord(look)
      const avatar = rest.avatar || null
      if (!cleanName(name)) return NO_NAME
      if (!isColor(color)) return NO_COLOR
      return save(reg => {
        const entry = listedOwnEntry(reg, own.id)
        Object.assign(entry, { name: cleanName(name), color }, avatarOk(avatar) && { avatar })
        return OK
      })
    },

    /** Records this profile's address, or forgets it. Fails when the registry can't be changed. */
    async saveEmail(email: string | null): Promise<void> {
      if (own.isGuest) {
        guestEmail = email
        registry.broadcast()
        return
      }
      await registry.mutate(reg => {
        const entry = email ? listedOwnEntry(reg, `Profile ${reg.profiles.length + 1}`) : ownEntry(reg)
        if (!entry) return
        entry.email = email
        if (email && isDefaultName(entry.name)) entry.name = cleanName(email.split('@')[0]) || entry.name
      })
    },
  }
}
