import { access, constants } from 'node:fs/promises'
import { join } from 'node:path'
import { fill, l } from '../../../localization/index.ts'
import type { ToolManagerName, ToolSetup } from '../../../messages/passwords.ts'
import type { PromptOptions } from '../../../messages/windows/windows.ts'
import type { NativeWindow } from '../../../platform/windows/nativeWindow.ts'
import { ProcessError, ProcessSpawner } from '../../util/processRunner.ts'
import { userDataPath } from '../../util/program.ts'
import { ask, type PasswordManager } from '../manager.ts'

/** A manager that reads logins through its maker's command-line tool. Secrets never stand among the arguments. */
export interface ToolManager extends PasswordManager {
  readonly name: ToolManagerName
  readonly setupMode: ToolSetup['mode']
  readonly downloadLink: string
  /** Where the set-up puts the tool. */
  readonly localPath: string
  /** Why a tool that is there can't be used. */
  readonly unsuitable?: string
  /** Asks for the account's credentials and signs the tool in; the vault stays locked. */
  signInAndSave(window: NativeWindow): Promise<void>
}

/** All windows wait for one unlock, so no run of a tool may last for ever. A large vault needs many seconds. */
export const TOOL_LIMIT = 60_000

export class NoCredentials extends Error {
  constructor() {
    super('no credentials entered')
  }
}

export const localPathOf = (command: string): string =>
  join(userDataPath, 'tools', process.platform === 'win32' ? `${command}.exe` : command)

/** The profile's own copy if it can be run, else the one on the search path. */
export async function findTool(command: string): Promise<string | undefined> {
  const local = localPathOf(command)
  try {
    await access(local, constants.X_OK)
    return local
  } catch {
    return (await new ProcessSpawner(command).checkCommandExists()) ? command : undefined
  }
}

/** What a tool has said about its failure. Its standard output is left out: that holds passwords. */
export function errorOutputOf(error: unknown): string {
  if (!(error instanceof ProcessError)) return (error as Error).message
  return error.reason === 'ETIMEDOUT' ? 'The tool did not answer in time.' : error.error || error.message
}

export const logToolError = (name: ToolManagerName, error: unknown): void =>
  console.error(`Error accessing ${name} CLI. STDERR: ${errorOutputOf(error).trim()}`)

/** Fails after a cancel, and when a field stays empty. */
export async function askForCredentials(
  window: NativeWindow,
  prompt: Pick<PromptOptions, 'text' | 'values'>,
): Promise<(id: string) => string> {
  const answer = await ask(window, { ...prompt, width: 500 })
  if (!answer || Object.values(answer).includes('')) throw new NoCredentials()
  return id => answer[id] ?? ''
}

interface Unlocking {
  /** Fails for a wrong password. */
  unlockStore(password: string): Promise<void>
  /** Whether a failure means that the tool knows no account yet. */
  needsSignIn(error: Error): boolean
  isUnexpected: boolean | undefined
}

/** Asks until the store opens or the user cancels. */
export async function unlockWithMasterPassword(
  manager: ToolManager,
  window: NativeWindow,
  { unlockStore, needsSignIn, isUnexpected }: Unlocking,
): Promise<boolean> {
  const question = fill(l('passwordManagerUnlock'), { '%p': manager.name })
  const values = [{ id: 'password', type: 'password' as const, placeholder: l('password') }]
  for (let text = question; ; ) {
    const password = (await ask(window, { text, values, isUnexpected }))?.password
    if (!password) return false
    try {
      await unlockStore(password).catch(async error => {
        if (!needsSignIn(error)) throw error
        await manager.signInAndSave(window)
        await unlockStore(password)
      })
      return true
    } catch (error) {
      if (error instanceof NoCredentials) return false
      logToolError(manager.name, error)
      text = `${errorOutputOf(error).trim().split('\n').at(-1)}\n${question}`
    }
  }
}
