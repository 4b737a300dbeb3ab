import { existsSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { Outcome } from '../../messages/define.ts'
import type { ExtensionList } from '../../messages/extensions.ts'
import type { ContextMenuFacts } from '../../messages/tabs/pageEvents.ts'
import { swallow } from '../../platform/debug.ts'
import { platform } from '../../platform/index.ts'
import { shell } from '../../platform/services/shell.ts'
import { settings } from '../settings/settings.ts'
import { getView } from '../tabs/viewManager.ts'
import { builtFile } from '../util/program.ts'
import { getContextMenuItems } from './api/contextMenus.ts'
import { tabs } from './api/tabList.ts'
import { updateWatcher } from './autoReload.ts'
import { loadedExtension } from './extension.ts'
import { removeFolder, removeLeftovers, storeFolder } from './folders.ts'
import { keptBy, nothingKept } from './kept.ts'
import { loadEnabled, loadRecord, noExtension, unloadRecord } from './loading.ts'
import { optionsPageOf } from './manifest.ts'
import { changed, exclusive, modes, record, saveState, state } from './records.ts'
import { forgetRunState, rt } from './runState.ts'
import { startRuntime } from './runtime.ts'
import { engine } from './services.ts'
import { summary } from './summary.ts'
import { showExtensionWindow } from './surfaces.ts'

export { chooseMenuItem } from './api/contextMenus.ts'
export { reloadById } from './loading.ts'
export { popupClosed, popupLeft, refuseQuestions } from './surfaces.ts'
export { actionsFor, clickAction } from './toolbar.ts'

const OK = { ok: true } as const
const IS_ID = /^[a-p]{32}$/

export function start(): void {
  startRuntime()
  if (state.pendingDeletes.length > 0) exclusive(removeLeftovers)
  loadEnabled()
  state.extensions.forEach(updateWatcher)
  platform.engine.on('restarted', loadEnabled)
}

export const listAll = async (): Promise<ExtensionList> => ({
  ...modes(),
  runtime: 'full',
  runtimeError: null,
  extensions: await Promise.all(state.extensions.map(summary)),
})

export const setEnabled = (id: string, on: boolean): Promise<Outcome> =>
  exclusive(async () => {
    const entry = record(id)
    if (!entry) return noExtension(id)
    entry.enabled = on === true
    try {
      await (entry.enabled ? loadRecord(entry) : unloadRecord(entry))
      return OK
    } finally {
      await updateWatcher(entry)
      saveState()
      changed()
    }
  })

export const removeExtension = (id: string): Promise<Outcome<{ warning?: string }>> =>
  exclusive(async () => {
    const entry = record(id)
    if (!entry) return noExtension(id)
    Object.assign(entry, { enabled: false, devAutoReload: false })
    await updateWatcher(entry)
    await unloadRecord(entry)
    state.extensions.splice(state.extensions.indexOf(entry), 1)
    const isOurs =
      entry.source === 'webstore' && IS_ID.test(id) && resolve(entry.path) === join(storeFolder(), id)
    const isLeft = isOurs && !(await removeFolder(entry.path))
    if (IS_ID.test(id)) {
      await engine.discardCopy(id).catch(swallow)
      keptBy(id).value = nothingKept()
      keptBy(id).save()
    }
    forgetRunState(id)
    const pinned = settings.get('extPinned')
    if (Array.isArray(pinned) && pinned.includes(id))
      settings.set(
        'extPinned',
        pinned.filter(each => each !== id),
      )
    saveState()
    changed()
    const warning = 'Removed. Some files were in use and will be deleted the next time Corvella starts.'
    return isLeft ? { ...OK, warning } : OK
  })

export async function setAutoReload(id: string, on: boolean): Promise<Outcome> {
  const entry = record(id)
  if (!entry) return noExtension(id)
  if (entry.source !== 'unpacked') return { ok: false, error: 'Auto-reload is for unpacked extensions only.' }
  entry.devAutoReload = on === true
  await updateWatcher(entry)
  saveState()
  changed()
  return OK
}

export async function openOptions(id: string): Promise<Outcome> {
  const ext = loadedExtension(id)
  if (!ext) return { ok: false, error: 'Turn the extension on first.' }
  const page = optionsPageOf(ext.manifest)
  if (page === null) return { ok: false, error: 'This extension has no options page.' }
  await showExtensionWindow(ext, 'options', page, `${ext.name} options`)
  return OK
}

export async function openGuide(): Promise<Outcome<{ path: string }>> {
  const path = fileURLToPath(builtFile('../docs/EXTENSIONS.md'))
  if (!existsSync(path))
    return { ok: false, error: 'The developer guide is docs/EXTENSIONS.md in the Corvella folder.' }
  try {
    if (!process.env.CORVELLA_TEST_PICK_FOLDER) await shell.openPath(path)
    return { ...OK, path }
  } catch (error) {
    return {
      ok: false,
      error: `Could not open the developer guide (${(error as Error).message}). It is at ${path}`,
    }
  }
}

export function clearErrors(id: string): Outcome {
  Object.assign(rt(id).log, { errors: [], unverified: [] })
  changed()
  return OK
}

/** Without what web pages have reported. */
export function errorsOf(id: string) {
  const entry = record(id)
  if (!entry) return null
  const { errors, warnings } = rt(id).log
  return { name: entry.name ?? id, errors: structuredClone(errors), warnings: [...warnings] }
}

export const menuItemsFor = (tabId: string, facts: ContextMenuFacts) =>
  getContextMenuItems(tabs.get(getView(tabId)?.id ?? 0), facts)
