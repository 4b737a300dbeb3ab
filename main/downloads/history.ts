import { randomBytes } from 'node:crypto'
import { basename } from 'node:path'
import { isWebAddress } from '../../ext/addresses.ts'
import { isRecord } from '../../messages/define.ts'
import type { DownloadAnswer, DownloadEntry, DownloadState } from '../../messages/downloads.ts'
import type { Download } from '../../platform/services/download.ts'
import { openStore } from '../util/store.ts'
import { isFile } from './files.ts'
import { cleanRecord, cleanRecords, type DownloadRecord, isId, MAX_ITEMS, urlOf } from './records.ts'

const MAX_IN_MEMORY = 200
/** The open dialog asks for the list several times a second while a download runs. */
const EXISTS_MEMO = 5000

export const NOT_LISTED = { ok: false, error: 'This download is no longer in the list.' } as const

export interface TrackOptions {
  /** Written to the disk and listed. Any other download is known only to the bar, until the program ends. */
  isPersistent: boolean
  /** The entry that this download tries again; it goes when the new one is listed. */
  replaces?: string
}

export type DownloadHistory = ReturnType<typeof openDownloadHistory>

const canRetry = ({ state, retry, url }: DownloadRecord) =>
  retry && isWebAddress(url) && (state === 'interrupted' || state === 'cancelled')

/** The record of downloads. It never deletes a file. */
export function openDownloadHistory(file: string, onChange: () => void) {
  const store = openStore({
    file,
    read: stored =>
      isRecord(stored) && Array.isArray(stored.items)
        ? { version: 1, items: cleanRecords(stored.items) }
        : undefined,
    empty: () => ({ version: 1, items: [] }),
    onError: error => console.warn('[downloadHistory] could not save', error.message),
  })
  const saved = store.value
  const inMemory = new Map<string, DownloadRecord>()
  const live = new Map<string, Download>()
  const existsMemo = new Map<string, { at: number; value: boolean }>()

  for (const record of saved.items.filter(({ state }) => state === 'progressing')) {
    record.state = 'interrupted'
    record.endedAt ||= record.startedAt
    store.save()
  }

  const findSaved = (id: unknown) => saved.items.find(record => record.id === id)

  function add(record: DownloadRecord, { isPersistent, replaces }: TrackOptions): void {
    if (isPersistent) {
      saved.items = [record, ...saved.items.filter(({ id }) => id !== replaces)].slice(0, MAX_ITEMS)
      return
    }
    inMemory.set(record.id, record)
    if (inMemory.size > MAX_IN_MEMORY) inMemory.delete(inMemory.keys().next().value!)
  }

  function existsCached({ id, path }: DownloadRecord): boolean {
    const known = existsMemo.get(id)
    if (known && Date.now() - known.at < EXISTS_MEMO) return known.value
    const value = isFile(path)
    if (existsMemo.size >= 2 * MAX_ITEMS) existsMemo.clear()
    existsMemo.set(id, { at: Date.now(), value })
    return value
  }

  function entryOf(record: DownloadRecord): DownloadEntry {
    const { path, mime, ...shown } = record
    const exists = record.state === 'completed' ? existsCached(record) : null
    return { ...shown, retry: canRetry(record), exists }
  }

  function removeWhere(isMeant: (record: DownloadRecord) => boolean): number {
    const before = saved.items.length
    saved.items = saved.items.filter(record => record.state === 'progressing' || !isMeant(record))
    const removed = before - saved.items.length
    if (removed > 0) {
      store.save()
      onChange()
    }
    return removed
  }

  return {
    /** Gives the download its id. Call it before anybody else listens, so that the record is ahead of them. */
    track(download: Download, options: TrackOptions): string {
      const id = randomBytes(8).toString('hex')
      const first = { id, path: '', name: download.name, state: 'progressing', startedAt: Date.now() }
      const record = cleanRecord({ ...first, ...urlOf(download.url) })!
      const change = (fields: Partial<DownloadRecord>) =>
        Object.assign(record, cleanRecord({ ...record, ...fields }))
      let isListed = false

      function update(state: DownloadState): void {
        const { savePath: path, received, total } = download
        const whole = Math.max(received, total)
        change({
          ...(state === 'completed' ? { received: whole, total: whole } : { received, total }),
          ...(path && { path, name: basename(path) }),
          state,
          endedAt: state === 'progressing' ? 0 : Date.now(),
        })
        // One that failed before it had a place can still be tried again.
        const isNew = !isListed && (path !== '' || state === 'interrupted')
        if (isNew) add(record, options)
        isListed ||= isNew
        if (options.isPersistent && isListed && (isNew || state !== 'progressing')) store.save()
        onChange()
      }

      live.set(id, download)
      download.on('updated', () => update('progressing'))
      download.once('done', state => {
        live.delete(id)
        update(state)
      })
      download.mime.then(mime => {
        change({ mime })
        if (findSaved(id)) store.save()
      })
      return id
    },

    find: (id: string): DownloadRecord | undefined => findSaved(id) ?? inMemory.get(id),

    list: (): DownloadEntry[] => saved.items.map(entryOf),

    /** The next list looks at the disk again. */
    recheckFile: (id: string): void => void existsMemo.delete(id),

    /** The address from which an entry can be downloaded again. */
    retryAddress(id: string): DownloadAnswer<{ url: string }> {
      const record = findSaved(id)
      if (!record) return NOT_LISTED
      if (!canRetry(record)) return { ok: false, error: 'This download cannot be retried.' }
      return { ok: true, url: record.url }
    },

    cancel(id: string): DownloadAnswer {
      if (!isId(id)) return { ok: false, error: 'bad id' }
      const download = live.get(id)
      download?.cancel()
      return download ? { ok: true } : { ok: false, error: 'This download is not in progress.' }
    },

    remove(id: string): DownloadAnswer {
      if (!isId(id)) return { ok: false, error: 'bad id' }
      if (removeWhere(record => record.id === id) > 0) return { ok: true }
      if (!findSaved(id)) return NOT_LISTED
      return { ok: false, error: 'Downloads in progress stay in the list until they finish.' }
    },

    clearSince(since: number): DownloadAnswer<{ removed: number }> {
      if (!Number.isFinite(since) || since < 0) return { ok: false, error: 'bad range' }
      return { ok: true, removed: removeWhere(({ startedAt }) => startedAt >= since) }
    },

    isRunning: (): boolean => live.size > 0,

    /** Ends what still runs, so that no part of a file stays behind. */
    async interruptAll(): Promise<void> {
      await Promise.all([...live.values()].map(download => download.fail('The browser was closed.')))
    },
  }
}
