import { randomUUID } from 'node:crypto'
import { existsSync, statSync } from 'node:fs'
import { mkdir, readdir, readFile, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import path from 'node:path'
import type { DataOf } from '../../messages/define.ts'
import type {
  ChooserPlace,
  FileChooserRequest,
  FolderEntry,
  FolderListing,
  FoundPath,
  fileChooserMessages,
} from '../../messages/windows/fileChooser.ts'
import type { OpenDialogOptions, SaveDialogOptions } from '../../messages/windows/windows.ts'
import { freePath, isPromised } from '../../platform/services/download.ts'

type Ask<Name extends keyof typeof fileChooserMessages> = DataOf<(typeof fileChooserMessages)[Name]>

/** Puts the chooser before the user and gives the chosen paths, none after a cancel. */
export type ShowChooser = (request: FileChooserRequest) => Promise<string[]>

/** A window draws so many rows at once without a pause; the name of any other file can be typed. */
const LONGEST_LISTING = 5000
/** File systems take 255 bytes, and the window may still add an ending. */
const LONGEST_NAME = 240

const openSessions = new Set<string>()
/** What is saved and what is opened seldom lie together. */
const lastFolders: Partial<Record<FileChooserRequest['mode'], string>> = {}

export async function chooseToOpen(options: OpenDialogOptions, show: ShowChooser): Promise<string[]> {
  const properties = options.properties ?? ['openFile']
  const folders = properties.includes('openDirectory')
  return choose(options, show, {
    mode: 'open',
    canChoose: {
      files: !folders || properties.includes('openFile'),
      folders,
      several: properties.includes('multiSelections'),
    },
  })
}

export async function chooseToSave(
  options: SaveDialogOptions,
  show: ShowChooser,
): Promise<string | undefined> {
  const [chosen] = await choose(options, show, {
    mode: 'save',
    canChoose: { files: true, folders: false, several: false },
  })
  return chosen
}

async function choose(
  { title, buttonLabel, filters = [], defaultPath }: SaveDialogOptions,
  show: ShowChooser,
  kind: Pick<FileChooserRequest, 'mode' | 'canChoose'>,
): Promise<string[]> {
  const places = await findPlaces()
  const session = randomUUID()
  openSessions.add(session)
  try {
    const last = lastFolders[kind.mode]
    const start = findStart(defaultPath, last && existsSync(last) ? last : usualFolder(places, kind.mode))
    if (kind.mode === 'save' && start.name)
      start.name = path.basename(freePath(path.join(start.folder, start.name)))
    const chosen = await show({ ...kind, ...start, session, title, buttonLabel, filters, places })
    if (chosen[0]) lastFolders[kind.mode] = path.dirname(chosen[0])
    return chosen
  } finally {
    openSessions.delete(session)
  }
}

const usualFolder = (places: ChooserPlace[], mode: FileChooserRequest['mode']): string =>
  (mode === 'save' && places.find(place => place.kind === 'downloads')?.path) || homedir()

/** A default path is a folder, a file that may not exist yet, or only a name. */
function findStart(defaultPath: string | undefined, usual: string): { folder: string; name: string } {
  if (!defaultPath) return { folder: usual, name: '' }
  const { dir: folder, base } = path.parse(path.resolve(usual, defaultPath))
  const name = shorten(base)
  const full = path.join(folder, name)
  if (statSync(full, { throwIfNoEntry: false })?.isDirectory()) return { folder: full, name: '' }
  return { folder: existsSync(folder) ? folder : usual, name }
}

/** Titles and servers give names that no file could have. The ending stays. */
function shorten(name: string): string {
  const bytes = Buffer.from(name)
  if (bytes.length <= LONGEST_NAME) return name
  const [ending = ''] = /\.\w{1,10}$/.exec(name) ?? []
  const start = bytes.subarray(0, LONGEST_NAME - ending.length)
  // A stream keeps back the part of a character that was cut through.
  return new TextDecoder().decode(start, { stream: true }) + ending
}

/** What the window asks while its chooser is open. */
export const fileChooser = {
  async listFolder({ session, path: folder }: Ask<'listFolder'>): Promise<FolderListing> {
    checkSession(session)
    const names = await readdir(folder).catch(explain(folder))
    names.sort(new Intl.Collator(undefined, { numeric: true }).compare)
    const found = await Promise.all(names.slice(0, LONGEST_LISTING).map(name => describe(folder, name)))
    return {
      path: folder,
      crumbs: crumbsOf(folder),
      entries: found.filter(entry => entry !== undefined),
      left: Math.max(0, names.length - LONGEST_LISTING),
    }
  },

  async findPath({ session, folder, text }: Ask<'findPath'>): Promise<FoundPath> {
    checkSession(session)
    const full = path.resolve(folder, text.replace(/^~(?=$|[\\/])/, homedir()))
    const parent = path.dirname(full)
    const found = await stat(full).catch(error => {
      if (error.code === 'ENAMETOOLONG') throw new Error('This name is too long.')
    })
    const missing = existsSync(parent) ? 'nothing' : 'nowhere'
    const is = found?.isDirectory() ? 'folder' : found || isPromised(full) ? 'file' : missing
    return { path: full, folder: parent, name: path.basename(full), is }
  },

  async createFolder({ session, folder, name }: Ask<'createFolder'>): Promise<string> {
    checkSession(session)
    const full = path.join(folder, name)
    if (path.dirname(full) !== folder || !name.trim())
      throw new Error(`“${name}” can't be the name of a folder.`)
    await mkdir(full).catch(explain(name))
    return full
  },
}

function checkSession(session: string): void {
  if (!openSessions.has(session)) throw new Error('This file chooser is closed.')
}

/** Nothing for an entry that went away meanwhile. */
async function describe(folder: string, name: string): Promise<FolderEntry | undefined> {
  const full = path.join(folder, name)
  const found = await stat(full).catch(() => undefined)
  if (!found) return undefined
  return {
    name,
    path: full,
    isFolder: found.isDirectory(),
    isHidden: name.startsWith('.'),
    size: found.size,
    modified: found.mtimeMs,
  }
}

function crumbsOf(folder: string): FolderListing['crumbs'] {
  const parent = path.dirname(folder)
  const crumb = { name: path.basename(folder) || folder, path: folder }
  return parent === folder ? [crumb] : [...crumbsOf(parent), crumb]
}

const reasons: Record<string, string> = {
  EACCES: 'you have no right to do this',
  EPERM: 'you have no right to do this',
  ENOENT: 'it does not exist',
  ENOTDIR: 'it is no folder',
  ENAMETOOLONG: 'it is too long for a name',
  EEXIST: 'the name is taken',
  ENOSPC: 'the disk is full',
  EROFS: 'the disk can only be read',
}

const explain = (name: string) => (error: NodeJS.ErrnoException) => {
  throw new Error(`“${name}”: ${reasons[error.code ?? ''] ?? error.message}.`)
}

async function findPlaces(): Promise<ChooserPlace[]> {
  const home = homedir()
  const named = await readUserFolders(home)
  const places: ChooserPlace[] = [
    { kind: 'home', name: 'Home', path: home },
    { kind: 'desktop', name: 'Desktop', path: named.DESKTOP ?? path.join(home, 'Desktop') },
    { kind: 'documents', name: 'Documents', path: named.DOCUMENTS ?? path.join(home, 'Documents') },
    { kind: 'downloads', name: 'Downloads', path: named.DOWNLOAD ?? path.join(home, 'Downloads') },
    ...findRoots(),
  ]
  // A desktop without a folder of its own is told to use the home folder for it.
  return places.filter((place, index) => existsSync(place.path) && (index === 0 || place.path !== home))
}

export const downloadsFolder = async (): Promise<string> => usualFolder(await findPlaces(), 'save')

const findRoots = (): ChooserPlace[] =>
  process.platform === 'win32'
    ? [...'ABCDEFGHIJKLMNOPQRSTUVWXYZ'].map(letter => ({
        kind: 'root',
        name: `${letter}:`,
        path: `${letter}:\\`,
      }))
    : [{ kind: 'root', name: 'Computer', path: '/' }]

/** Linux desktops name these folders in the user's language and note in a file which is which. */
async function readUserFolders(home: string): Promise<Partial<Record<string, string>>> {
  const file = path.join(process.env.XDG_CONFIG_HOME || path.join(home, '.config'), 'user-dirs.dirs')
  const text = await readFile(file, 'utf8').catch(() => '')
  const lines = text.matchAll(/^XDG_(\w+)_DIR="(.*)"$/gm)
  return Object.fromEntries([...lines].map(([, name, folder]) => [name, folder?.replace('$HOME', home)]))
}
