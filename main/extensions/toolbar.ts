import type { Outcome } from '../../messages/define.ts'
import type { Anchor, ToolbarAction } from '../../messages/extensions.ts'
import type { NativeWindow } from '../../platform/windows/nativeWindow.ts'
import { type ActionState, actionState, activateClick, popupOf, titleOf } from './api/action.ts'
import { cssColor } from './api/colors.ts'
import { selectedTab } from './api/tabList.ts'
import { type Extension, loadedExtension } from './extension.ts'
import { iconFromData, iconFromDir, manifestIcon } from './icons.ts'
import { actionOf, bestIcon } from './manifest.ts'
import { state } from './records.ts'
import { addError } from './runState.ts'
import { rememberAnchor } from './surfaces.ts'

const ICON_SIZE = 32

async function iconOf(ext: Extension, set: ActionState['icon']): Promise<string | null> {
  const chosen = bestIcon(set?.imageData ?? set?.path, ICON_SIZE)
  return (
    (await iconFromData(ext, chosen, ICON_SIZE)) ??
    (await iconFromDir(ext, chosen, ICON_SIZE)) ??
    (await iconFromDir(ext, bestIcon(actionOf(ext.manifest)?.default_icon, ICON_SIZE), ICON_SIZE)) ??
    manifestIcon(ext, ICON_SIZE)
  )
}

export function actionsFor(win: NativeWindow): Promise<ToolbarAction[]> {
  const tabId = selectedTab(win)?.id
  const withButton = state.extensions
    .flatMap(({ id }) => loadedExtension(id) ?? [])
    .filter(ext => actionOf(ext.manifest))
  const entries = withButton.map(async ext => {
    const { text = '', color, icon } = actionState(ext, tabId)
    return {
      id: ext.id,
      name: ext.name,
      title: titleOf(ext, tabId) || ext.name,
      hasPopup: popupOf(ext, tabId) !== '',
      badgeText: text,
      badgeColor: text ? cssColor(color) : null,
      iconDataUrl: await iconOf(ext, icon),
    }
  })
  return Promise.all(entries)
}

export function clickAction(id: string, anchor: Anchor, win: NativeWindow): Outcome {
  const ext = loadedExtension(id)
  if (!ext) return { ok: false, error: 'Turn the extension on first.' }
  const tab = selectedTab(win)
  rememberAnchor(id, anchor)
  ext.mayAskUser = true
  if (!tab && !popupOf(ext, undefined)) {
    return {
      ok: false,
      error: 'Extensions cannot run in private tabs. Switch to a normal tab and try again.',
    }
  }
  activateClick(ext, tab, win).catch(error =>
    addError(id, `The toolbar click failed: ${error.message}`, 'action'),
  )
  return { ok: true }
}
