import { swallow } from '../../platform/debug.ts'
import type { NativeWindow } from '../../platform/windows/nativeWindow.ts'
import { settings } from '../settings/settings.ts'
import { showMessageBox } from '../windows/dialogs.ts'
import { bridgeState } from './state.ts'

const BRIDGE_ASK_MS = 2 * 60_000
const MAX_NAME = 60

const BUTTONS = ['Allow', 'Always allow', "Don't allow"]
const ALWAYS = 1
const REFUSE = 2

const DETAIL = `It can open pages, read them, click and type in your tabs, with your logins (for example Claude Code or VS Code connected to this browser).

Allow it until you close Corvella, every time, or not at all.`

/** The user's answer in this run of the browser. */
let isAllowed: boolean | undefined
let openQuestion: Promise<boolean> | undefined

export const alwaysAllowed = (): boolean => settings.get('bridgeAlwaysAllow') === true

async function ask(window: NativeWindow | undefined, name: string): Promise<boolean> {
  window?.focus().catch(swallow)
  const choice = await showMessageBox({
    parent: window,
    type: 'question',
    title: 'Corvella',
    message: `${name ? `"${name.slice(0, MAX_NAME)}"` : 'An app on this computer'} wants to use Corvella`,
    detail: DETAIL,
    buttons: BUTTONS,
    cancelId: REFUSE,
    limit: BRIDGE_ASK_MS,
    isUnexpected: true,
  })
  if (choice === ALWAYS) settings.set('bridgeAlwaysAllow', true)
  isAllowed = choice !== REFUSE
  return isAllowed
}

/** Whether connected apps may use the browser. One answer covers all: any app can call itself anything. */
export async function bridgeApproval(window: NativeWindow | undefined, label?: string): Promise<boolean> {
  if (alwaysAllowed()) return true
  if (isAllowed !== undefined) return isAllowed
  openQuestion ??= ask(window, label || bridgeState.clientName).finally(() => {
    openQuestion = undefined
  })
  return openQuestion
}

export function forgetBridgeApprovals(): void {
  settings.set('bridgeAlwaysAllow', false)
  isAllowed = undefined
}
