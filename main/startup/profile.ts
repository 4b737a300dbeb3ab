import { randomBytes } from 'node:crypto'
import {
  accessSync,
  chmodSync,
  constants,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  writeFileSync,
} from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { basename, dirname, join, resolve } from 'node:path'
import { hasRoom } from '../../platform/freeRoom.ts'
import { removeFolder } from '../util/removeFolder.ts'

export interface Profile {
  id: string
  /** The user-data folder before the profile was chosen; what all profiles share lives there. */
  base: string
  isGuest: boolean
  isDefault: boolean
  /** The running profile's own folder. */
  dir: string
}

const GUEST_FOLDER = /^corvella-guest-[0-9a-f]{8}$/
const PROFILE_ID = /^[a-z0-9-]{1,40}$/
const PID_FILE = 'corvella-guest.pid'
const OWNER_ONLY = 0o700
/** With less the engine starts, but shows no window. */
const NEEDED_BYTES = 5 * 2 ** 20

export function defaultUserDataFolder(name: string): string {
  const { APPDATA, XDG_CONFIG_HOME } = process.env
  if (process.platform === 'win32') return join(APPDATA ?? join(homedir(), 'AppData', 'Roaming'), name)
  if (process.platform === 'darwin') return join(homedir(), 'Library', 'Application Support', name)
  return join(XDG_CONFIG_HOME || join(homedir(), '.config'), name)
}

export const isProfileId = (value: unknown): value is string =>
  typeof value === 'string' && PROFILE_ID.test(value)

/** Holds the folders of all profiles but the main one, whose data lie in the base folder itself. */
export const profilesFolder = (base: string): string => join(base, 'Profiles')

export const profileFolder = (base: string, id: string): string =>
  id === 'default' ? base : join(profilesFolder(base), id)

function requestedId(args: readonly string[]): string {
  const id = args
    .find(arg => arg.startsWith('--profile='))
    ?.slice('--profile='.length)
    .toLowerCase()
  return isProfileId(id) && id !== 'guest' ? id : 'default'
}

/**
 * A new folder of the temporary folder, for this user alone. It gets the name by which left-over guest folders are
 * found only when it says whose it is, so that a program starting at this moment does not sweep it away.
 */
function createGuestFolder(): string {
  const folder = join(tmpdir(), `corvella-guest-${randomBytes(4).toString('hex')}`)
  const unnamed = `${folder}.new`
  mkdirSync(unnamed, { mode: OWNER_ONLY })
  writeFileSync(join(unnamed, PID_FILE), String(process.pid))
  renameSync(unnamed, folder)
  return folder
}

function checkRoom(folder: string): void {
  accessSync(folder, constants.W_OK)
  if (!hasRoom(folder, NEEDED_BYTES)) throw new Error('the disk is full.')
}

export function chooseProfile(args: readonly string[], base: string): Profile {
  if (args.includes('--guest')) {
    return { id: 'guest', base, isGuest: true, isDefault: false, dir: createGuestFolder() }
  }
  const id = requestedId(args)
  const isDefault = id === 'default'
  const dir = profileFolder(base, id)
  mkdirSync(dir, { recursive: true, mode: OWNER_ONLY })
  checkRoom(dir)
  // History and tabs are nobody else's to read, also in a folder that was there before.
  chmodSync(dir, OWNER_ONLY)
  return { id, base, isGuest: false, isDefault, dir }
}

export function isAlive(pid: number): boolean {
  if (!Number.isSafeInteger(pid) || pid <= 0) return false
  try {
    process.kill(pid, 0)
    return true
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM'
  }
}

/** Whether a path is a guest's folder: a direct child of the temporary folder with a guest's name. */
export function isGuestFolder(path: string): boolean {
  const folder = resolve(path)
  const parent = resolve(tmpdir())
  return dirname(folder).toLowerCase() === parent.toLowerCase() && GUEST_FOLDER.test(basename(folder))
}

function ownerIsGone(folder: string): boolean {
  if (!lstatSync(folder).isDirectory()) return false
  try {
    return !isAlive(Number.parseInt(readFileSync(join(folder, PID_FILE), 'utf8'), 10))
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'ENOENT'
  }
}

function namesInTemporaryFolder(): string[] {
  try {
    return readdirSync(tmpdir())
  } catch {
    // There is none, or its users may not list it.
    return []
  }
}

/** Deletes what guests left behind whose program did not end by itself. */
export function sweepGuestFolders(own: string): void {
  for (const name of namesInTemporaryFolder()) {
    const folder = join(tmpdir(), name)
    if (folder === own || !isGuestFolder(folder)) continue
    try {
      if (ownerIsGone(folder)) removeFolder(folder)
    } catch {
      // Another user's folder, or one that another start is deleting now.
    }
  }
}
