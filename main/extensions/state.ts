import { copyFileSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord } from '../../messages/define.ts'

export interface ExtensionRecord {
  id: string
  source: 'webstore' | 'unpacked'
  path: string
  installedAt?: number
  devAutoReload?: boolean
  enabled?: boolean
  name?: string
  version?: string
}

/** Members that this version does not know are carried along. */
export interface State {
  extensions: ExtensionRecord[]
  developerMode: boolean
  extensionNetworking: boolean
  /** Folders that could not be deleted while they were in use. */
  pendingDeletes: string[]
  /** Tells sync that the list is still the one it knows, and not a new one after the file was lost. */
  listId?: string
}

export interface StateFile {
  readonly state: State
  /** Writes at once. */
  save(): void
}

export const parseJson = (text: string): unknown => JSON.parse(text.replace(/^\uFEFF/, ''))

function normalise(stored: unknown): State {
  const all = isRecord(stored) ? stored : {}
  const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])
  const isUsable = (entry: unknown) =>
    isRecord(entry) && typeof entry.id === 'string' && typeof entry.path === 'string'
  return {
    ...all,
    extensions: listOf(all.extensions).filter(isUsable) as ExtensionRecord[],
    developerMode: all.developerMode === true,
    extensionNetworking: all.extensionNetworking === true,
    pendingDeletes: listOf(all.pendingDeletes).filter(path => typeof path === 'string'),
    listId: typeof all.listId === 'string' ? all.listId : undefined,
  }
}

export function openStateFile(folder: string): StateFile {
  const file = join(folder, 'extensions.json')
  let stored: unknown
  /** The file holds something that is neither in memory nor in a copy. */
  let isOnlyCopy = false

  function keepAside(): string {
    const copy = `${file}.corrupt-${Date.now()}`
    copyFileSync(file, copy)
    // It would be copied again at each start.
    rmSync(file)
    isOnlyCopy = false
    return copy
  }

  try {
    const text = readFileSync(file, 'utf8')
    stored = text === '' ? {} : parseJson(text)
    if (!isRecord(stored) || !Array.isArray(stored.extensions ?? [])) throw new Error('it holds no list')
  } catch (error) {
    const { code, message } = error as NodeJS.ErrnoException
    isOnlyCopy = code !== 'ENOENT'
    try {
      if (isOnlyCopy) {
        const outcome = `kept a copy at ${keepAside()} and started with an empty list`
        console.warn(`extensions: extensions.json could not be read (${message}); ${outcome}`)
      }
    } catch {
      console.warn(`extensions: extensions.json could not be read (${message}); it is left as it is`)
    }
  }

  const state = normalise(stored)
  return {
    state,
    save() {
      try {
        if (isOnlyCopy) keepAside()
        mkdirSync(folder, { recursive: true })
        writeFileSync(`${file}.tmp`, JSON.stringify(state, undefined, 2))
        renameSync(`${file}.tmp`, file)
      } catch (error) {
        console.warn('extensions: could not save extensions.json', error)
      }
    },
  }
}
