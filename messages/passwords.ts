import { fromContent, fromWindow, type Outcome } from './define.ts'

export interface Login {
  username: string
  password: string
}

/** As a page has sent it. */
export interface SentLogin {
  /** None where the page shows none: it is then that of the saved login whose password was replaced. */
  username?: string | undefined
  /** A profile shows the address beside the name that it has set for good: the account may be saved by either. */
  otherName?: string | undefined
  password: string
  /** The password until then, where the user has typed it to change it. */
  replaced?: string | undefined
  /** Whether that may be the password of whoever changes that of another account. */
  mayOnlyConfirm?: boolean
  /** Whether the name beside it is surely one to sign in with, not that of a person. */
  isSureName?: boolean
  /** Whether the name is the page's, and the user may only be confirming something about that account. */
  mayBeOfOther?: boolean
}

/** A login of the built-in store. */
export interface Credential extends Login {
  /** The site's host name without a leading "www.". */
  domain: string
}

export type PinAnswer = Outcome & { notSet?: true }

export interface LockhavenState {
  unlocked: boolean
  pinSet: boolean
  /** The service's origin; absent when none is set. */
  base?: string
  count: number
}

/** The managers that work through a command-line tool. */
export const TOOL_MANAGERS = ['Bitwarden', '1Password'] as const
export type ToolManagerName = (typeof TOOL_MANAGERS)[number]

export interface ToolSetup {
  name: ToolManagerName
  /** Whether the user drops the tool itself, or its installer. */
  mode: 'dragdrop' | 'installer'
  downloadLink: string
}

export interface SentName {
  name: string
  /** Of the password that was entered for it, to know that one when it is asked for again. */
  passwordKey?: string
}

/** `error` is what the tool or the system said, and may be empty. */
export type SetupResult = { ok: true } | { ok: false; error: string; step: 'install' | 'signIn' | 'cancel' }

export const passwordMessages = {
  /** A frame has loaded; `password-autofill-enabled` follows when a manager is active. */
  'password-autofill-check': fromContent(),
  /**
   * Asks for the logins of the sender's own host. `auto`: the user has not asked, so no dialog may open. `username` is
   * what stands in the field.
   */
  'password-autofill': fromContent<{ auto: boolean; username?: string }>(),
  /** In place of that request, from a frame without a username and a password field. */
  'password-form-missing': fromContent(),
  /** The user has sent their name to a site that asks for the password later. Null once it is that of no password. */
  'password-name-sent': fromContent<SentName | null>(),
  /** A login was submitted or generated. */
  'password-form-filled': fromContent<SentLogin>(),

  /** Null while the PIN is locked. */
  credentialStoreGetCredentials: fromWindow<void, Credential[] | null>(),
  /** Needs no PIN. */
  credentialStoreSetPassword: fromWindow<Credential>(),
  credentialStoreDeletePassword: fromWindow<Credential>(),
  /** Lets the user choose a CSV file; answers how many logins it gave, nothing after a cancel. */
  credentialStoreImport: fromWindow<void, number | undefined>(),
  /** Lets the user choose where the CSV file goes; answers how many logins it got, nothing after a cancel. */
  credentialStoreExport: fromWindow<void, number | undefined>(),

  'passwordPin:status': fromWindow<void, { set: boolean; unlocked: boolean }>(),
  'passwordPin:verify': fromWindow<string, PinAnswer>(),
  'passwordPin:create': fromWindow<string, PinAnswer>(),
  'passwordPin:change': fromWindow<{ current: string; next: string }, PinAnswer>(),
  'passwordPin:lock': fromWindow(),

  /** What there is to set up; null when the manager can be used. */
  'passwordSetup:check': fromWindow<ToolManagerName, ToolSetup | null>(),
  /** Installs the dropped tool and signs it in, or launches the dropped installer. */
  'passwordSetup:install': fromWindow<ToolManagerName, SetupResult>(),
  /** Signs in the tool that an installer has brought. */
  'passwordSetup:signIn': fromWindow<ToolManagerName, SetupResult>(),

  'lockhaven:status': fromWindow<void, LockhavenState>(),
  /** Runs the unlock prompts in the sender's window. */
  'lockhaven:requestUnlock': fromWindow(),
  'lockhaven:lock': fromWindow(),
  /** Signs out: only the master password unlocks afterwards. */
  'lockhaven:forget': fromWindow(),
}

export interface PasswordNotices {
  'passwordPin:state': { unlocked: boolean }
  'lockhaven:state': LockhavenState
  /** A login that the built-in store does not hold yet. */
  offerToSavePassword: Credential
  /** The login that was sent now is the saved one: a refused password of the same account is not worth saving. */
  passwordIsSaved: Omit<Credential, 'password'>
  /** The tool is signed in, from whichever window. */
  'passwordSetup:done': undefined
}

export interface PasswordQuestions {
  /** True once the saved passwords are unlocked, false after a cancel. */
  askForPin: { data: { isUnexpected: boolean }; answer: boolean }
}

export interface PasswordPageNotices {
  'password-autofill-enabled': undefined
  /** The name that was sent on the page before, for a sign-in in two steps. */
  'password-name-before': SentName
  'password-autofill-match': { credentials: Login[]; hostname: string; auto: boolean }
  /** As if the key button had been pressed. */
  'password-autofill-shortcut': undefined
  /** For the field that was right-clicked. */
  'generate-password': undefined
}
