import type { Outcome } from '../../messages/define.ts'
import { refuse } from '../util/answers.ts'
import { type Extension, loadedExtension } from './extension.ts'
import { actionOf, backgroundTypeOf, textOr } from './manifest.ts'
import { showExtensionWindow } from './surfaces.ts'

const POPUP_SIZE = { width: 420, height: 600 }

async function inspectBackground(ext: Extension): Promise<Outcome> {
  const type = backgroundTypeOf(ext.manifest)
  if (type === null) return refuse('This extension has no background script.')
  if (type === 'page' && !ext.background) return refuse('The background page is not running.')
  const held = await ext.held
  if (!(await ext.wake())) return refuse('The service worker is not running. See the Errors list.')
  await held.inspectBackground()
  return { ok: true }
}

/** In a window of its own it stays open while the user works in the developer tools. */
async function inspectPopup(ext: Extension): Promise<Outcome> {
  const popup = textOr(actionOf(ext.manifest)?.default_popup, '')
  if (!popup) return refuse('This extension has no popup.')
  const shown = await showExtensionWindow(ext, 'popup', popup, `${ext.name} popup`, POPUP_SIZE)
  await shown.inspect()
  return { ok: true }
}

/** Opens the engine's developer tools. */
export async function inspect(id: string, target: string): Promise<Outcome> {
  const ext = loadedExtension(id)
  if (!ext) return refuse('Turn the extension on first.')
  return target === 'popup' ? inspectPopup(ext) : inspectBackground(ext)
}
