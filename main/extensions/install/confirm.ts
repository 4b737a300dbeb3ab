import { randomBytes } from 'node:crypto'
import type { InstallQuestion } from '../../../messages/extensions.ts'
import { swallow } from '../../../platform/debug.ts'
import type { Manifest } from '../../../platform/extensions/manifest.ts'
import { withinLimit } from '../../../platform/timeLimit.ts'
import type { NativeWindow } from '../../../platform/windows/nativeWindow.ts'
import { needsNetworking, permissionsOf, permissionText, textOr } from '../manifest.ts'

const WAIT_LIMIT = 300_000

const NETWORK_NOTE =
  'This extension filters or changes network requests. In Corvella that only works after you turn on "Let extensions filter network requests" in Extensions and restart.'

let lastQuestion = 0

/** What a manifest alone tells of an extension. */
export function factsFor(manifest: Manifest, isNetworkingActive: boolean) {
  const lists = permissionsOf(manifest)
  return {
    version: textOr(manifest.version, ''),
    ...lists,
    permissionText: permissionText(lists),
    networkNote: needsNetworking(manifest) && !isNetworkingActive ? NETWORK_NOTE : null,
  }
}

async function bringForward(win: NativeWindow): Promise<void> {
  if (win.state === 'minimized') await win.setState('normal')
  await win.focus()
}

/** Only a yes from this very window, within five minutes, adds an extension. */
export async function askConfirm(
  win: NativeWindow | undefined,
  facts: Omit<InstallQuestion, 'requestId'>,
): Promise<boolean> {
  if (!win || win.isClosing) return false
  const requestId = `ext-${++lastQuestion}-${randomBytes(6).toString('hex')}`
  bringForward(win).catch(swallow)
  const answer = win.ask('extensions:mayInstall', { requestId, ...facts }).catch(() => false)
  const isAllowed = await withinLimit(answer, WAIT_LIMIT)
  if (isAllowed === undefined) win.send('extensions:withdrawQuestion', requestId)
  return isAllowed === true
}
