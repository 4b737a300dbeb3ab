import { existsSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { basename, isAbsolute, join } from 'node:path'
import { swallow } from '../debug.ts'
import type { Download } from '../services/download.ts'
import { claimDownloads, type DownloadClaim } from '../services/downloads.ts'
import type { Attachments } from './attachments.ts'
import type { Params } from './rules.ts'

interface Wish {
  /** Absent when the client refuses downloads. */
  folder: string | undefined
  isNamedById: boolean
  wantsEvents: boolean
}

async function save(download: Download, guid: string, { folder, isNamedById }: Wish): Promise<void> {
  if (!folder) return download.cancel()
  await mkdir(folder, { recursive: true }).catch(swallow)
  const named = join(folder, basename(download.name))
  // A page chooses the name, and must not write over a file with it.
  await download.saveTo(isNamedById || existsSync(named) ? join(folder, guid) : named)
}

/**
 * The engine has one way with all downloads, and that stays the browser's. A client that has said what it wants gets
 * those of the tabs that it is driving; all others remain the user's.
 */
export function clientDownloads(attachments: Attachments) {
  let wish: Wish | undefined
  const running = new Map<unknown, Download>()

  const claim: DownloadClaim = (download, page, begun) => {
    if (!wish || !page?.remote.isDriven || !attachments.hasWorkedIn(page)) return false
    const { guid } = begun
    const { wantsEvents } = wish
    const tell = (method: string, params: Params) =>
      wantsEvents && attachments.send(method, params, undefined)
    const progress = (state: string, filePath?: string) =>
      tell('Browser.downloadProgress', {
        guid,
        state,
        filePath,
        receivedBytes: download.received,
        totalBytes: download.total,
      })
    running.set(guid, download)
    tell('Browser.downloadWillBegin', { ...begun })
    download.on('updated', () => progress('inProgress'))
    download.once('done', state => {
      running.delete(guid)
      if (state === 'completed') progress(state, download.savePath)
      else progress('canceled')
    })
    save(download, guid, wish)
    return true
  }

  return {
    setBehavior({ behavior, downloadPath, eventsEnabled }: Params): void {
      const folder = behavior === 'deny' ? undefined : String(downloadPath)
      if (behavior === 'default') wish = undefined
      else if (folder === undefined || isAbsolute(folder))
        wish = { folder, isNamedById: behavior === 'allowAndName', wantsEvents: eventsEnabled === true }
      else throw new Error('downloadPath must be an absolute path')
    },
    async cancel({ guid }: Params): Promise<void> {
      const download = running.get(guid)
      if (!download) throw new Error('No download item found for the given GUID')
      await download.cancel()
    },
    end: claimDownloads(claim),
  }
}
