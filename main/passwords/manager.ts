import { currentPasswordManager, type ManagerName } from '../../ext/settings/passwords.ts'
import { l } from '../../localization/index.ts'
import type { Login } from '../../messages/passwords.ts'
import type { PromptOptions } from '../../messages/windows/windows.ts'
import type { NativeWindow } from '../../platform/windows/nativeWindow.ts'
import { settings } from '../settings/settings.ts'
import { createPrompt } from '../windows/dialogs.ts'

/** A source of logins. There is one of each for all windows; no manager ever talks to a page. */
export interface PasswordManager {
  readonly name: ManagerName
  /** Whether it can be used now; it may have to look for a tool. */
  checkIfConfigured(): Promise<boolean>
  isUnlocked(): boolean
  /** Asks the user in a window until it is open; false when they give up. */
  unlock(window: NativeWindow, isUnexpected?: boolean): Promise<boolean>
  /**
   * The logins for a frame's full host name; nothing when it turns out to be locked. Opens no dialog. `place` is where our
   * own manager keeps them.
   */
  getSuggestions(hostname: string, auto: boolean, place: string): Promise<Login[] | undefined>
}

/** What was typed for the chosen manager, by field id; nothing after a cancel. */
export async function ask(
  parent: NativeWindow,
  options: PromptOptions,
): Promise<Record<string, string> | undefined> {
  const title = currentPasswordManager(settings.get('passwordManager'))
  const buttons = { ok: l('dialogConfirmButton'), cancel: l('dialogSkipButton') }
  return (await createPrompt({ parent, title, ...buttons, ...options })) || undefined
}
