import { fromWindow, type Outcome } from './define.ts'

/** The part of a profile that travels between computers. */
export interface ProfileLook {
  name: string
  /** "#rrggbb" in lower case. */
  color: string
  /** A file of the avatar folder. */
  avatar: string | null
}

export interface ProfileEntry extends ProfileLook {
  /** "default" is the main profile. */
  id: string
  email: string | null
  createdAt: string
  isDefault: boolean
}

export interface CurrentProfile extends ProfileEntry {
  isGuest: boolean
}

export interface Avatar {
  file: string
  name: string
}

export interface ProfilesAnswer {
  current: CurrentProfile
  /** The main profile comes first. A guest gets no addresses. */
  profiles: ProfileEntry[]
  colors: { name: string; value: string }[]
  avatars: Avatar[]
}

export type NewProfile = Partial<ProfileLook> & { signIn?: boolean }
export type ProfileChange = Partial<ProfileLook> & { id: string }

export const profileMessages = {
  'profiles:get': fromWindow<void, ProfilesAnswer>(),
  'profiles:create': fromWindow<NewProfile, Outcome<{ profile: ProfileEntry }>>(),
  'profiles:update': fromWindow<ProfileChange, Outcome>(),
  'profiles:delete': fromWindow<string, Outcome>(),
  'profiles:open': fromWindow<string, Outcome>(),
  'profiles:openGuest': fromWindow<void, Outcome>(),
  'profiles:signIn': fromWindow<void, Outcome<{ email: string }>>(),
  'profiles:signOut': fromWindow<void, Outcome>(),
}

export interface ProfileNotices {
  /** Some process has changed the list of profiles. */
  'profiles:changed': undefined
}
