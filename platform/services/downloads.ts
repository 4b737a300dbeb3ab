import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { Protocol } from 'devtools-protocol'
import { swallow } from '../debug.ts'
import { hasRoom } from '../freeRoom.ts'
import type { Platform } from '../index.ts'
import { fromEngineAddress } from '../internalPages.ts'
import type { PageView } from '../pages/pageView.ts'
import { withinLimit } from '../timeLimit.ts'
import { Download } from './download.ts'
import type { EngineDownload } from './engineHelper.ts'

export interface DownloadHandlers {
  /** Whether the page may start another one. */
  mayStart(page: PageView): boolean
  /**
   * The page may be closed by now, and is absent for the engine's own pages, such as the developer tools. `isUsers`: the
   * user has done something in it for the file.
   */
  onDownload(download: Download, page: PageView | undefined, isUsers: boolean): void
}

/** A download that was allowed and has not begun: its server may still think. */
interface Allowed {
  page: PageView
  url: string
  frameIds: string[]
  isUsers: boolean
}

interface Running {
  download: Download
  end(failure: string | undefined | Promise<string>): void
  describe(facts: Promise<EngineDownload | undefined>): void
}

/** Gives whether it takes the download, of which the program then hears nothing. */
export type DownloadClaim = (
  download: Download,
  page: PageView | undefined,
  begun: Protocol.Browser.DownloadWillBeginEvent,
) => boolean

const claims = new Set<DownloadClaim>()

export function claimDownloads(claim: DownloadClaim): () => void {
  claims.add(claim)
  return () => claims.delete(claim)
}

const MAX_ALLOWED = 200
/** The helper that knows the reason may have to start first. */
const REASON_LIMIT = 3000
const BROKEN = 'The connection was broken off.'
const LEAST_ROOM = 1024 * 1024

/** Where a file has found no room at all, the engine says nothing of it. */
const isFull = async (folder: string) => !hasRoom(folder, LEAST_ROOM)

async function sentenceFor(folder: string, error = ''): Promise<string> {
  if (error === 'FILE_NO_SPACE' || (await isFull(folder).catch(swallow))) return 'The disk is full.'
  if (error.startsWith('FILE_')) return 'It could not be written to the disk.'
  return /^SERVER_(BAD|FORBIDDEN|UNAUTHORIZED)/.test(error) ? 'The server did not give the file.' : BROKEN
}

/** Tells of each download. The file waits in the folder, under a name of the engine's, until it is saved. */
export async function watchDownloads(
  { engine, pages, helper }: Platform,
  folder: string,
  { mayStart, onDownload }: DownloadHandlers,
): Promise<void> {
  const allowed: Allowed[] = []
  const running = new Map<string, Running>()

  /** A frame that has shown nothing yet is known only by what it asked for. */
  function takeAllowed(frameId: string, url: string): Allowed | undefined {
    const inFrame = allowed.filter(({ frameIds }) => frameIds.includes(frameId))
    const isAsked = (each: Allowed) => each.url === url
    const found = inFrame.find(isAsked) ?? inFrame[0] ?? allowed.findLast(isAsked)
    if (found) allowed.splice(allowed.indexOf(found), 1)
    return found
  }

  function begin(begun: Protocol.Browser.DownloadWillBeginEvent): void {
    const { guid, url, suggestedFilename, frameId } = begun
    // The engine tells of a download again when it takes it up after a break.
    if (running.has(guid)) return
    const { browser } = engine
    let end!: Running['end']
    let describe!: Running['describe']
    const ended = new Promise<string | undefined>(resolve => {
      end = resolve
    })
    const facts = new Promise<EngineDownload | undefined>(resolve => {
      describe = resolve
    })
    const download = new Download({
      url: fromEngineAddress(url),
      name: suggestedFilename,
      file: join(folder, guid),
      ended,
      mime: facts.then(known => known?.mime ?? ''),
      stop: () => browser.tell('Browser.cancelDownload', { guid }),
    })
    running.set(guid, { download, end, describe })
    const { page, isUsers = false } = takeAllowed(frameId, url) ?? {}
    if (![...claims].some(claim => claim(download, page, begun))) onDownload(download, page, isUsers)
  }

  function progress({
    guid,
    state,
    receivedBytes,
    totalBytes,
  }: Protocol.Browser.DownloadProgressEvent): void {
    const transfer = running.get(guid)
    if (!transfer) return
    // The engine calls a broken transfer cancelled too, and forgets how far it came.
    if (state !== 'canceled') transfer.download.setProgress(receivedBytes, totalBytes)
    if (state === 'inProgress') return
    running.delete(guid)
    const facts = helper.takeDownload(guid).catch(swallow)
    transfer.describe(facts)
    if (state === 'completed') transfer.end(undefined)
    else if (transfer.download.isOver) transfer.end(BROKEN)
    else transfer.end(withinLimit(facts, REASON_LIMIT).then(known => sentenceFor(folder, known?.error)))
  }

  function watch(): void {
    const { browser } = engine
    browser.on('Browser.downloadWillBegin', begin)
    browser.on('Browser.downloadProgress', progress)
    browser.onEnd(() => {
      for (const { download, end } of running.values()) {
        const failure = 'The browser was interrupted.'
        end(failure)
        download.fail(failure)
      }
      running.clear()
    })
    browser
      .send('Browser.setDownloadBehavior', {
        behavior: 'allowAndName',
        downloadPath: folder,
        eventsEnabled: true,
      })
      .catch(error => console.error('Downloads are not kept:', error))
  }

  pages.answer('download', (page, url) => {
    if (!mayStart(page)) return false
    const frameIds = page.live?.frames.all().map(({ frameId }) => frameId) ?? []
    if (page.live) frameIds.push(page.live.guest.targetId)
    const isUsers = pages.isUsersDoing(page, url)
    if (allowed.push({ page, url, frameIds, isUsers }) > MAX_ALLOWED) allowed.shift()
    return true
  })
  await rm(folder, { recursive: true, force: true })
  engine.on('restarted', watch)
  watch()
}
