import { existsSync } from 'node:fs'
import { mkdir, rename, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { ExtensionSummary, InstallResult } from '../../../messages/extensions.ts'
import { swallow } from '../../../platform/debug.ts'
import type { Manifest } from '../../../platform/extensions/manifest.ts'
import type { NativeWindow } from '../../../platform/windows/nativeWindow.ts'
import { messageOf } from '../../util/errors.ts'
import { outwaitTyping } from '../../windows/attention.ts'
import { removeFolder, renameWithRetry, storeFolder } from '../folders.ts'
import { imageToDataUrl } from '../icons.ts'
import { loadRecord, queueLifecycle, unloadRecord } from '../loading.ts'
import { changed, exclusive, isNetworkingActive, record, saveState, state } from '../records.ts'
import { forgetRunState, rt } from '../runState.ts'
import type { ExtensionRecord } from '../state.ts'
import { summary } from '../summary.ts'
import { askConfirm, factsFor } from './confirm.ts'
import { type ExtensionPackage, openPackage } from './package.ts'
import { downloadCrx, parseStoreId } from './store.ts'

/** A label for whoever shows how the install goes on. */
type Report = (label: string) => void

/** A package that was checked, with what is taken from its manifest. */
interface NewCopy {
  files: ExtensionPackage
  manifest: Manifest
  name: string
  version: string
}

const running = new Set<string>()

export const installLabel = (id: string): string => (record(id) ? 'Reinstall in Corvella' : 'Add to Corvella')

const isNoExtension = ({ app, theme, background, content_scripts }: Manifest) =>
  Boolean(app || (theme && !background && !content_scripts))

async function writeCopy(folder: string, { files, manifest }: NewCopy): Promise<void> {
  await rm(folder, { recursive: true, force: true })
  await mkdir(folder, { recursive: true })
  await files.write(folder)
  await writeFile(join(folder, 'manifest.json'), JSON.stringify(manifest, undefined, 2))
}

/** The version that is there stays until the new one runs, and comes back when that doesn't. */
async function replaceCopy(id: string, copy: NewCopy): Promise<ExtensionSummary> {
  const previous = record(id)
  if (previous?.source === 'unpacked') {
    throw new Error(
      `An unpacked extension with the same id is loaded from ${previous.path}. Remove it first.`,
    )
  }
  const before = structuredClone(previous)
  const folder = join(storeFolder(), id)
  const aside = `${folder}.old-${Date.now()}`
  let isMovedAside = false
  let isReplaced = false

  async function goBack(entry: ExtensionRecord | null): Promise<void> {
    if (isReplaced) await removeFolder(folder)
    if (isMovedAside) await renameWithRetry(aside, folder)
    if (previous && before) {
      Object.assign(previous, before)
      if (before.enabled) await loadRecord(previous).catch(swallow)
    } else if (entry) {
      state.extensions.splice(state.extensions.indexOf(entry), 1)
      forgetRunState(id)
    }
    saveState()
    changed()
  }

  try {
    await writeCopy(`${folder}.tmp`, copy)
    if (previous) await unloadRecord(previous)
    if (existsSync(folder)) {
      await renameWithRetry(folder, aside)
      isMovedAside = true
    }
    await rename(`${folder}.tmp`, folder)
    isReplaced = true
  } catch (error) {
    await rm(`${folder}.tmp`, { recursive: true, force: true }).catch(swallow)
    await goBack(null)
    throw new Error(`Could not write the extension files: ${messageOf(error)}`)
  }

  const entry: ExtensionRecord = previous ?? {
    id,
    source: 'webstore',
    path: folder,
    installedAt: Date.now(),
    devAutoReload: false,
  }
  if (!previous) state.extensions.push(entry)
  queueLifecycle(
    id,
    before ? { reason: 'update', previousVersion: before.version ?? '' } : { reason: 'install' },
  )
  Object.assign(entry, { path: folder, enabled: true, name: copy.name, version: copy.version })
  Object.assign(rt(id).log, { errors: [], unverified: [] })
  try {
    await loadRecord(entry)
  } catch (error) {
    await goBack(entry)
    throw error
  }
  if (isMovedAside) await removeFolder(aside)
  saveState()
  changed()
  return summary(entry)
}

async function install(
  id: string,
  win: NativeWindow | undefined,
  files: ExtensionPackage,
  report: Report,
): Promise<InstallResult> {
  report('Downloading...')
  await downloadCrx(id, files.add)
  const signed = await files.verify()
  if (signed.id !== id) throw new Error('The downloaded package does not match the requested extension.')
  report('Checking...')
  const { manifest, name, description, icon } = await files.unpack()
  if (isNoExtension(manifest)) {
    report('Not supported')
    return {
      ok: false,
      error: 'Chrome apps and themes are not supported. Only extensions can be installed.',
    }
  }

  const facts = {
    id,
    name: name || id,
    description,
    ...factsFor(manifest, isNetworkingActive),
    iconDataUrl: icon ? await imageToDataUrl(icon, 48).catch(() => null) : null,
    source: 'webstore' as const,
    update: record(id) !== null,
  }
  report('Waiting for you to confirm...')
  // The download has taken its time.
  if (win) await outwaitTyping(win)
  if (!(await askConfirm(win, facts))) {
    report(installLabel(id))
    return { ok: false, canceled: true, error: 'Installation canceled.' }
  }
  report('Installing...')
  // With the publisher's key in it the folder gets the id that the extension has in the store.
  const copy = {
    files,
    manifest: { ...manifest, key: signed.publicKey },
    name: facts.name,
    version: facts.version,
  }
  const extension = await exclusive(() => replaceCopy(id, copy))
  report('Added to Corvella')
  return { ok: true, extension }
}

/** Takes the address of its page in the store, or its id. The user is asked in `win`. */
export async function installFromStore(
  input: unknown,
  win: NativeWindow | undefined,
  report: Report = () => {},
): Promise<InstallResult> {
  const id = parseStoreId(input)
  if (!id) return { ok: false, error: 'That is not a Chrome Web Store link or extension id.' }
  if (running.has(id)) {
    const error = 'This extension is already being installed. Finish that install first.'
    return { ok: false, busy: true, error }
  }
  running.add(id)
  const files = openPackage()
  try {
    return await install(id, win, files, report)
  } catch (error) {
    report('Install failed')
    return { ok: false, error: messageOf(error) }
  } finally {
    running.delete(id)
    files.discard()
  }
}
