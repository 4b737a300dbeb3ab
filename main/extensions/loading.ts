import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { Outcome } from '../../messages/define.ts'
import { swallow } from '../../platform/debug.ts'
import { expectedUnpackedId } from '../../platform/extensions/ids.ts'
import type { Manifest } from '../../platform/extensions/manifest.ts'
import { platform } from '../../platform/index.ts'
import { isOwnExtension } from '../../platform/services/ownExtension.ts'
import { withinLimit } from '../../platform/timeLimit.ts'
import { messageOf } from '../util/errors.ts'
import { language } from '../util/program.ts'
import { firstWindow } from '../windows/createWindow.ts'
import { sendToAllWindows, windows } from '../windows/windows.ts'
import { applyContentScripts } from './api/scripting.ts'
import { tellStorageChanged } from './api/storage.ts'
import { keepAlarms, restoreEngineState } from './engineState.ts'
import { Extension, extensions } from './extension.ts'
import { keptBy, nothingKept } from './kept.ts'
import { backgroundTypeOf, dirReader, localizer, readManifestFile } from './manifest.ts'
import { holdDocumentsUntil } from './network/requests.ts'
import { changed, exclusive, record, saveState, state } from './records.ts'
import { addError, moveRunState, rt } from './runState.ts'
import { engine } from './services.ts'
import type { ExtensionRecord } from './state.ts'

type Installed = { reason: 'install' } | { reason: 'update'; previousVersion: string }

/** How long restored tabs wait for extensions, from when there is a window. */
const START_LIMIT = 5000
const WORKER_LIMIT = 8000
const RECOVER_EVERY = 60_000

/** Why each extension was loaded, until its worker or background page has been told. */
const reasons = new Map<string, Installed | 'startup'>()

export const queueLifecycle = (id: string, installed: Installed): void => void reasons.set(id, installed)

export const noExtension = (id: unknown) => ({ ok: false, error: `No extension with id ${id}` }) as const

function readLocalized(folder: string): Manifest {
  if (!existsSync(join(folder, 'manifest.json'))) throw new Error(`manifest.json was not found in ${folder}`)
  const manifest = readManifestFile(folder)
  const translate = localizer(manifest, dirReader(folder), language)
  return JSON.parse(JSON.stringify(manifest), (_, value) => translate(value))
}

/** The id changes with the manifest's key. The engine would let a second folder replace the first in silence. */
function takeId(entry: ExtensionRecord, id: string): void {
  if (
    isOwnExtension(id) ||
    state.extensions.some(other => other !== entry && other.id === id && id !== entry.id)
  ) {
    throw new Error(`This folder now has the same id as another installed extension (${id}).`)
  }
  if (id === entry.id) return
  moveRunState(entry.id, id)
  if (reasons.has(entry.id)) reasons.set(id, reasons.get(entry.id)!)
  entry.id = id
}

/** An extension that never ran is new, and one whose version has changed was updated, however it got here. */
function settleReason(ext: Extension): void {
  const kept = keptBy(ext.id)
  const { version, dynamicRules } = kept.value
  if (typeof reasons.get(ext.id) !== 'object' && version !== ext.manifest.version) {
    reasons.set(
      ext.id,
      version === undefined ? { reason: 'install' } : { reason: 'update', previousVersion: version },
    )
  }
  // It makes all of this again when it hears of the update.
  if (typeof reasons.get(ext.id) === 'object') kept.value = { ...nothingKept(), version, dynamicRules }
}

function tellReason(ext: Extension): void {
  const reason = reasons.get(ext.id)
  reasons.delete(ext.id)
  if (reason === 'startup') ext.background?.tell('runtime.onStartup')
  else if (reason) ext.background?.tell('runtime.onInstalled', reason)
  const kept = keptBy(ext.id)
  kept.value.version = String(ext.manifest.version)
  kept.save()
}

function drop(id: string): void {
  const ext = extensions.get(id)
  if (!ext) return
  extensions.delete(id)
  ext.emit('unloaded')
  platform.pages.forgetHeldFiles()
  changed()
}

export async function unloadRecord({ id }: ExtensionRecord): Promise<void> {
  drop(id)
  await engine.unload(id)
}

/** The half of a load that needs no engine: from here on its content scripts run, and their calls wait for the rest. */
function prepare(entry: ExtensionRecord): Extension {
  const manifest = readLocalized(entry.path)
  takeId(entry, expectedUnpackedId(entry.path, manifest))
  if (extensions.has(entry.id))
    throw new Error(`This folder now has the same id as another installed extension (${entry.id}).`)
  const ext = new Extension(entry.id, entry.path, manifest)
  rt(ext.id).log.setWarnings([])
  rt(ext.id).iconCache.clear()
  settleReason(ext)
  applyContentScripts(ext)
  extensions.set(ext.id, ext)
  return ext
}

/** One more load for an extension whose worker or process is lost, but not again and again. */
function recover(ext: Extension, complaint: string): void {
  const { id } = ext
  if (extensions.get(id) !== ext) return
  if (Date.now() - (rt(id).recoveredAt ?? 0) < RECOVER_EVERY) {
    addError(id, complaint, 'service worker')
    return
  }
  rt(id).recoveredAt = Date.now()
  exclusive(async () => {
    const entry = record(id)
    if (entry?.enabled && extensions.get(id) === ext) await loadRecord(entry)
  }).catch(error => {
    const message = `The background service worker did not start, and loading the extension again failed: ${messageOf(error)}`
    addError(id, message, 'service worker')
  })
}

async function welcome(ext: Extension): Promise<void> {
  const background = await withinLimit(ext.wake(), WORKER_LIMIT)
  if (extensions.get(ext.id) !== ext) return
  if (background || !backgroundTypeOf(ext.manifest)) return tellReason(ext)
  // It may still come, on a busy computer.
  ext.once('started', () => tellReason(ext))
  if (!ext.hasWorker) return
  recover(
    ext,
    'The background service worker failed to start (Starting took too long.). The errors before this one usually say why.',
  )
}

async function handToEngine(entry: ExtensionRecord, ext: Extension): Promise<void> {
  const held = await engine.load(ext.path, ext.manifest, {
    onStorageChanged: (changes, area) => tellStorageChanged(ext, changes, area),
    onAlarm: () => void keepAlarms(ext).catch(swallow),
    onCrash: () => recover(ext, 'The extension has crashed.'),
  })
  await restoreEngineState(ext, held.hostPage).catch(error => addError(ext.id, messageOf(error), 'load'))
  rt(ext.id).log.setWarnings(held.warnings)
  Object.assign(entry, { name: ext.name, version: String(ext.manifest.version) })
  ext.hold(held)
  platform.pages.forgetHeldFiles()
  changed()
  welcome(ext)
}

const reportFailure = ({ id }: ExtensionRecord, error: unknown) =>
  addError(id, `Could not load: ${messageOf(error)}`, 'load')

/** A failure is in the extension's log by the time that it is passed on. The caller saves the state. */
export async function loadRecord(entry: ExtensionRecord, prepared?: Extension): Promise<Extension> {
  try {
    if (!prepared) await unloadRecord(entry)
    const ext = prepared ?? prepare(entry)
    await handToEngine(entry, ext)
    return ext
  } catch (error) {
    await unloadRecord(entry)
    reportFailure(entry, error)
    throw error
  }
}

export function reloadById(id: string, why?: 'auto'): Promise<Outcome> {
  return exclusive(async () => {
    const entry = record(id)
    if (!entry) return noExtension(id)
    if (!entry.enabled) return { ok: false, error: 'Turn the extension on first.' }
    queueLifecycle(id, { reason: 'update', previousVersion: entry.version ?? '' })
    const result: Outcome = await loadRecord(entry).then(
      () => ({ ok: true }),
      error => ({ ok: false, error: messageOf(error) }),
    )
    saveState()
    if (why === 'auto')
      sendToAllWindows('extensions:autoReloaded', { id: entry.id, name: entry.name ?? entry.id, ...result })
    return result
  })
}

/** At the start of the program, and of each engine. Tabs that load meanwhile get the content scripts already. */
export function loadEnabled(): void {
  for (const id of [...extensions.keys()]) drop(id)
  const prepared = new Map<ExtensionRecord, Extension>()
  for (const entry of state.extensions.filter(({ enabled }) => enabled)) {
    if (!reasons.has(entry.id)) reasons.set(entry.id, 'startup')
    try {
      prepared.set(entry, prepare(entry))
    } catch (error) {
      reportFailure(entry, error)
    }
  }
  const loaded = exclusive(async () => {
    await whenWindowIsOpen()
    for (const [entry, ext] of prepared)
      if (extensions.get(ext.id) === ext) await loadRecord(entry, ext).catch(swallow)
    saveState()
    changed()
  })
  const started = loaded.then(() => Promise.all([...extensions.values()].map(ext => ext.wake())))
  holdDocumentsUntil(whenWindowIsOpen().then(() => withinLimit(started, START_LIMIT)))
}

/** The engine makes no hidden page before it has had a window. */
async function whenWindowIsOpen(): Promise<void> {
  await firstWindow
  await windows.getCurrent()?.whenHeard().catch(swallow)
}
