import { fromWindow } from './define.ts'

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

/** `error` is a sentence for the user. */
export type ProfileResult<Success = object> = ({ ok: true } & Success) | { ok: false; error: string }

export type NewProfile = Partial<ProfileLook> & { signIn?: boolean }
export type ProfileChange = Partial<ProfileLook> & { id: string }

export const profileMessages = {
  'profiles:get': fromWindow<void, ProfilesAnswer>(),
  'profiles:create': fromWindow<NewProfile, ProfileResult<{ profile: ProfileEntry }>>(),
  'profiles:update': fromWindow<ProfileChange, ProfileResult>(),
  'profiles:delete': fromWindow<string, ProfileResult>(),
  'profiles:open': fromWindow<string, ProfileResult>(),
  'profiles:openGuest': fromWindow<void, ProfileResult>(),
  'profiles:signIn': fromWindow<void, ProfileResult<{ email: string }>>(),
  'profiles:signOut': fromWindow<void, ProfileResult>(),
}

export interface ProfileNotices {
  /** Some process has changed the list of profiles. */
  'profiles:changed': undefined
}
