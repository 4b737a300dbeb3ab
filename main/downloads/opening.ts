import { randomBytes } from 'node:crypto'
import { dirname } from 'node:path'
import type { DownloadAnswer, OpenAnswer } from '../../messages/downloads.ts'
import type { shell } from '../../platform/services/shell.ts'
import { isFile, isFolder } from './files.ts'
import { type DownloadHistory, NOT_LISTED } from './history.ts'
import { extOf, isRisky } from './records.ts'

const TOKEN_MS = 60_000

/** Hands downloaded files to the desktop: only finished ones, and programs only after the user's word. */
export function createOpener(
  history: () => DownloadHistory,
  shellApi: Pick<typeof shell, 'openPath' | 'showInFolder'>,
) {
  const tokens = new Map<string, { id: string; at: number }>()
  const isFresh = ({ at }: { at: number }) => Date.now() - at <= TOKEN_MS

  /** A token serves once, whether or not it fits. */
  function spend(token: string | undefined, id: string): boolean {
    const given = token === undefined ? undefined : tokens.get(token)
    if (token !== undefined) tokens.delete(token)
    return given?.id === id && isFresh(given)
  }

  function makeToken(id: string): string {
    for (const [token, given] of tokens) if (!isFresh(given)) tokens.delete(token)
    const token = randomBytes(16).toString('hex')
    tokens.set(token, { id, at: Date.now() })
    return token
  }

  return {
    async open(id: string, token?: string): Promise<OpenAnswer> {
      const record = history().find(id)
      if (!record) return NOT_LISTED
      const { path, name, state } = record
      const isToken = typeof token === 'string' && /^[\da-f]{32}$/.test(token)
      if (token !== undefined && !isToken) return { ok: false, error: 'bad token' }
      if (state !== 'completed') return { ok: false, error: 'Only finished downloads can be opened.' }
      if (!isFile(path)) {
        history().recheckFile(id)
        return { ok: false, error: 'The file was moved or deleted.', missing: true }
      }
      if (isRisky(path) && !spend(token, id)) {
        return { ok: false, needsConfirm: true, token: makeToken(id), ext: extOf(path), name }
      }
      await shellApi.openPath(path)
      return { ok: true }
    },

    async show(id: string): Promise<DownloadAnswer<{ folder?: true }>> {
      const path = history().find(id)?.path
      if (path === undefined) return NOT_LISTED
      if (!path) return { ok: false, error: 'This download never got a location on disk.' }
      if (isFile(path)) {
        await shellApi.showInFolder(path)
        return { ok: true }
      }
      if (!isFolder(dirname(path))) return { ok: false, error: 'The folder no longer exists.' }
      await shellApi.openPath(dirname(path))
      return { ok: true, folder: true }
    },

    /** Under the name of an unfinished download there can be an older file. */
    pathToDrag(id: string): string | undefined {
      const record = history().find(id)
      return record?.state === 'completed' && isFile(record.path) ? record.path : undefined
    },
  }
}
