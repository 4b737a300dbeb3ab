import { existsSync, readFileSync, statSync } from 'node:fs'
import { cp, mkdir, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { InstallResult } from '../../../messages/extensions.ts'
import type { OpenDialogOptions } from '../../../messages/windows/windows.ts'
import { swallow } from '../../../platform/debug.ts'
import { expectedUnpackedId } from '../../../platform/extensions/ids.ts'
import type { Manifest } from '../../../platform/extensions/manifest.ts'
import { shell } from '../../../platform/services/shell.ts'
import type { NativeWindow } from '../../../platform/windows/nativeWindow.ts'
import { refuse } from '../../util/answers.ts'
import { messageOf } from '../../util/errors.ts'
import { asRecord } from '../../util/json.ts'
import { builtFile, language } from '../../util/program.ts'
import { showOpenDialog } from '../../windows/dialogs.ts'
import { updateWatcher } from '../autoReload.ts'
import { isManaged } from '../folders.ts'
import { setEnabled } from '../host.ts'
import { iconFromDir } from '../icons.ts'
import { loadRecord, queueLifecycle } from '../loading.ts'
import { bestIcon, dirReader, localizer, readManifestFile, textOr } from '../manifest.ts'
import { changed, exclusive, isNetworkingActive, record, saveState, state } from '../records.ts'
import type { ExtensionRecord } from '../state.ts'
import { summary } from '../summary.ts'
import { askConfirm, factsFor } from './confirm.ts'

const CANCELED = { ok: false, canceled: true, error: '' } as const

const MAX_NAME = 45
const MAX_FOLDER_NAME = 40
const NAME_PLACE = '{{EXTENSION_NAME}}'

/** The tests answer in the user's place, with a folder or with a file that names one. */
function pickInTest(answer: string): string | undefined {
  const isFile = statSync(answer, { throwIfNoEntry: false })?.isFile()
  return (isFile ? readFileSync(answer, 'utf8').trim() : answer) || undefined
}

async function pickFolder(parent: NativeWindow, options: OpenDialogOptions): Promise<string | undefined> {
  const inTest = process.env.CORVELLA_TEST_PICK_FOLDER
  if (inTest) return pickInTest(inTest)
  const [folder] = await showOpenDialog({ parent, properties: ['openDirectory'], ...options })
  return folder
}

/** As the file system sees it, which alone knows whether case counts. */
function isSameFolder(one: string, other: string): boolean {
  if (resolve(one) === resolve(other)) return true
  try {
    const [a, b] = [one, other].map(folder => statSync(folder, { bigint: true }))
    return a!.dev === b!.dev && a!.ino === b!.ino
  } catch {
    return false
  }
}

/** Why the folder can't be loaded, or nothing. */
function faultOf(folder: string): string | undefined {
  if (isManaged(folder)) return 'That folder is managed by Corvella. Choose your own extension folder.'
  try {
    readManifestFile(folder)
    return undefined
  } catch (error) {
    return `That folder has no valid manifest.json (${messageOf(error)}).`
  }
}

function readFacts(folder: string): { manifest: Manifest; id: string; name: string; description: string } {
  const manifest = readManifestFile(folder)
  const translate = localizer(manifest, dirReader(folder), language)
  return {
    manifest,
    id: expectedUnpackedId(folder, manifest),
    name: translate(textOr(manifest.name, '')) || basename(folder),
    description: translate(textOr(manifest.description, '')),
  }
}

/** One that does not load stays listed, so that its author can mend it. */
async function addUnpacked(folder: string, devAutoReload = false): Promise<InstallResult> {
  const { manifest, id, name } = readFacts(folder)
  const known = record(id)
  if (known && !isSameFolder(known.path, folder)) {
    return refuse(
      `An extension with the same id is already installed (${known.name ?? id}). Remove it first.`,
    )
  }
  const entry: ExtensionRecord = known ?? {
    id,
    source: 'unpacked',
    path: resolve(folder),
    installedAt: Date.now(),
    devAutoReload,
  }
  const previousVersion = entry.version ?? ''
  Object.assign(entry, { enabled: true, name: entry.name || name, version: textOr(manifest.version, '') })
  if (!known) state.extensions.push(entry)
  queueLifecycle(id, known ? { reason: 'update', previousVersion } : { reason: 'install' })
  const failure = await loadRecord(entry).then(() => undefined, messageOf)
  await updateWatcher(entry)
  saveState()
  changed()
  const extension = await summary(entry)
  return failure === undefined
    ? { ok: true, extension }
    : { ...refuse(`Could not load: ${failure}`), extension }
}

async function loadAgain(entry: ExtensionRecord): Promise<InstallResult> {
  queueLifecycle(entry.id, { reason: 'update', previousVersion: entry.version ?? '' })
  const result = await setEnabled(entry.id, true).catch(error => refuse(messageOf(error)))
  return { ...result, extension: await summary(entry) }
}

/** Lets the user choose a folder, which stays theirs: it is never moved, changed or deleted. */
export async function loadUnpacked(win: NativeWindow): Promise<InstallResult> {
  const folder = await pickFolder(win, {
    title: 'Choose the extension folder (the one with manifest.json)',
  })
  if (!folder) return CANCELED
  const fault = faultOf(folder)
  if (fault) return refuse(fault)
  const { manifest, id, name, description } = readFacts(folder)
  const known = state.extensions.find(({ path }) => isSameFolder(path, folder))
  if (known) return loadAgain(known)

  const facts = {
    id,
    name,
    description,
    ...factsFor(manifest, isNetworkingActive),
    iconDataUrl: await iconFromDir({ id, path: folder, manifest }, bestIcon(manifest.icons, 48), 48),
    source: 'unpacked' as const,
    path: resolve(folder),
  }
  if (!(await askConfirm(win, facts))) return { ...CANCELED, error: 'Loading canceled.' }
  return exclusive(() => addUnpacked(folder))
}

export function newFolderName(name: string): string {
  const words = name.toLowerCase().replace(/[^a-z0-9]+/g, '-')
  return words.replace(/^-/, '').slice(0, MAX_FOLDER_NAME).replace(/-$/, '') || 'my-extension'
}

function freeFolder(parent: string, name: string): string {
  const folder = join(parent, name)
  for (let number = 2, free = folder; ; free = `${folder}-${number++}`) if (!existsSync(free)) return free
}

async function writeTemplate(folder: string, name: string): Promise<void> {
  await cp(fileURLToPath(builtFile('app/ext/corvella/extension-template')), folder, { recursive: true })
  const manifest = readManifestFile(folder)
  const action = { ...asRecord(manifest.action), default_title: name }
  const renamed = JSON.stringify({ ...manifest, name, action }, undefined, 2)
  await writeFile(join(folder, 'manifest.json'), `${renamed}\n`)
  const popup = join(folder, 'popup.html')
  const inMarkup = name.replace(/[<>&"]/g, '')
  await writeFile(
    popup,
    readFileSync(popup, 'utf8').replaceAll(NAME_PLACE, () => inMarkup),
  )
}

/** Makes a small extension that runs, in a folder of the user's choice, and reloads it at every save. */
export async function createExtension(win: NativeWindow, wanted: unknown): Promise<InstallResult> {
  const typed = String(wanted ?? '').replace(/[\r\n\t]/g, ' ')
  const name = [...typed.trim()].slice(0, MAX_NAME).join('') || 'My Extension'
  const usualParent = join(homedir(), 'CorvellaExtensions')
  await mkdir(usualParent, { recursive: true }).catch(swallow)
  const parent = await pickFolder(win, {
    title: `Choose where to create "${name}"`,
    defaultPath: usualParent,
    buttonLabel: 'Create here',
  })
  if (!parent) return CANCELED
  if (isManaged(parent)) return refuse('Choose a folder outside the browser profile.')
  const path = freeFolder(resolve(parent), newFolderName(name))
  try {
    await writeTemplate(path, name)
  } catch (error) {
    return refuse(`Could not create the folder: ${messageOf(error)}`)
  }
  state.developerMode = true
  const result = await exclusive(() => addUnpacked(path, true))
  if (!process.env.CORVELLA_TEST_PICK_FOLDER) shell.openPath(path).catch(swallow)
  return { ...result, path }
}
