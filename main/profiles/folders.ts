import { randomBytes } from 'node:crypto'
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { readdir, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { swallow } from '../../platform/debug.ts'
import { isProfileId, profileFolder, profilesFolder } from '../startup/profile.ts'
import { cleanName, type Registry } from './entries.ts'

const PID_FILE = 'corvella-profile.pid'
const UNDER_DELETION = /^\.deleting-(.+)-[0-9a-f]{8}$/
const MAX_SLUG = 24
const ID_ATTEMPTS = 20

const randomHex = (bytes: number) => randomBytes(bytes).toString('hex')

/** An id that tells whose folder it is, and that neither an entry nor a left-over folder has. */
export function newId(name: unknown, { profiles }: Registry, base: string): string {
  const words = cleanName(name)
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
  const slug = words.replace(/^-|-$/g, '').slice(0, MAX_SLUG) || 'profile'
  for (let attempt = 0; attempt < ID_ATTEMPTS; attempt++) {
    const id = `${slug}-${randomHex(2)}`
    if (!profiles.some(entry => entry.id === id) && !existsSync(profileFolder(base, id))) return id
  }
  return `profile-${randomHex(6)}`
}

export interface FolderAside {
  putBack(): Promise<void>
  remove(): Promise<void>
}

const removeFolder = (folder: string) =>
  rm(folder, { recursive: true, force: true, maxRetries: 3, retryDelay: 200 }).catch(swallow)

/** The first step of a deletion, which can still be taken back. Fails when the folder is in use. */
export async function moveAside(base: string, id: string): Promise<FolderAside | undefined> {
  const folder = profileFolder(base, id)
  if (!existsSync(folder)) return undefined
  const aside = join(profilesFolder(base), `.deleting-${id}-${randomHex(4)}`)
  await rename(folder, aside)
  return { putBack: () => rename(aside, folder).catch(swallow), remove: () => removeFolder(aside) }
}

/** Removes what deletions left behind that were cut short. */
export async function finishDeletions(base: string): Promise<void> {
  const parent = profilesFolder(base)
  for (const name of await readdir(parent).catch(() => [])) {
    if (isProfileId(UNDER_DELETION.exec(name)?.[1])) await removeFolder(join(parent, name))
  }
}

/** Tells other programs which process has the folder, until it ends. Only for the one that holds the profile's lock. */
export function keepPidFile(folder: string): void {
  const file = join(folder, PID_FILE)
  const pid = String(process.pid)
  try {
    writeFileSync(file, pid)
  } catch (error) {
    swallow(error)
  }
  process.once('exit', () => {
    try {
      if (readFileSync(file, 'utf8') === pid) rmSync(file)
    } catch (error) {
      swallow(error)
    }
  })
}
