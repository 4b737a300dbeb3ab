import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord } from '../../messages/define.ts'
import type { Avatar } from '../../messages/profiles.ts'
import { swallow } from '../../platform/debug.ts'
import { cleanName, isAvatarFile } from './entries.ts'

/** The pictures that the folder's list names and that are there. Without a usable list there are none. */
export function listAvatars(folder: string): Avatar[] {
  try {
    const listed: unknown = JSON.parse(readFileSync(join(folder, 'avatars.json'), 'utf8'))
    if (!Array.isArray(listed)) return []
    return listed
      .filter(isRecord)
      .flatMap(({ file, name }) =>
        isAvatarFile(file) && existsSync(join(folder, file)) ? { file, name: cleanName(name) || file } : [],
      )
  } catch (error) {
    swallow(error)
    return []
  }
}
