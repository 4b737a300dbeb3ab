import { basename, join } from 'node:path'
import { hostAndPortOf } from '../../ext/addresses.ts'
import type { DownloadAnswer, DownloadState } from '../../messages/downloads.ts'
import { TAB_PARTITION } from '../../messages/tabs/pages.ts'
import { platform } from '../../platform/index.ts'
import type { PageView } from '../../platform/pages/pageView.ts'
import { handle } from '../../platform/router.ts'
import type { Download } from '../../platform/services/download.ts'
import { watchDownloads } from '../../platform/services/downloads.ts'
import { offerFileForDrag } from '../../platform/services/fileDrag.ts'
import { shell } from '../../platform/services/shell.ts'
import { withinLimit } from '../../platform/timeLimit.ts'
import type { NativeWindow } from '../../platform/windows/nativeWindow.ts'
import { neighbours } from '../neighbours.ts'
import { onQuit } from '../startup/quit.ts'
import { leaveEmptyPage } from '../tabs/viewManager.ts'
import { answerAll } from '../util/answers.ts'
import { userDataPath } from '../util/program.ts'
import { showSaveDialog } from '../windows/dialogs.ts'
import { sendToAllWindows, windows } from '../windows/windows.ts'
import { type DownloadHistory, openDownloadHistory } from './history.ts'
import { createOpener } from './opening.ts'
import { createSaveQueue } from './saveQueue.ts'

const PUSH_DELAY = 300
const QUIT_LIMIT = 3000

/** A download that no page has asked for. */
interface OwnDownload {
  partition: string
  /** Shows it in its bar. */
  window: NativeWindow
  /** The entry that it tries again. */
  replaces?: string
  mayFollow?(url: string): boolean
}

let openedHistory: DownloadHistory | undefined
let isPushPending = false
/** By the hidden page that starts each. */
const ownDownloads = new WeakMap<PageView, OwnDownload>()

function history(): DownloadHistory {
  openedHistory ??= openDownloadHistory(join(userDataPath, 'downloadHistory.json'), () => {
    if (isPushPending) return
    isPushPending = true
    setTimeout(() => {
      isPushPending = false
      sendToAllWindows('corvDownloadsChanged')
    }, PUSH_DELAY)
  })
  return openedHistory
}

const saveQueue = createSaveQueue(() => windows.getCurrent()?.send('downloads-blocked'))

/** Whether the user has yet to say where a file of this page goes. */
export const hasUnsavedFile = (page: PageView): boolean => saveQueue.hasWaiting(page)

function downloadHandler(download: Download, page: PageView | undefined, isUsers: boolean): void {
  const own = page && ownDownloads.get(page)
  const appWindow = page && neighbours.corvApps?.windowOf(page)
  const first = own?.window ?? windows.getCurrent()
  const owner = () => (first && !first.isClosed ? first : windows.getCurrent())
  const isPersistent = page?.partition === TAB_PARTITION
  const id = history().track(download, { isPersistent, replaces: own?.replaces })

  function report(status: DownloadState): void {
    const { savePath: path, received, total, failure } = download
    for (const window of [owner(), appWindow]) {
      window?.send('download-info', {
        id,
        path,
        name: basename(path) || download.name,
        status,
        size: { received, total },
        error: status === 'interrupted' ? failure : undefined,
      })
    }
  }

  report('progressing')
  download.on('updated', () => report('progressing'))
  download.once('done', report)
  const withTab = () => (own ? undefined : windows.getAll().find(win => page?.isIn(win)))
  const asking = () => page?.window ?? withTab() ?? (appWindow?.isClosed === false ? appWindow : owner())
  saveQueue.add(download, page, {
    isUsers,
    window: asking,
    async show(isUnexpected, signal) {
      const parent = asking()
      const site = page && !page.window && !own && (hostAndPortOf(page.url) || hostAndPortOf(download.url))
      const title = site ? `Save the file from ${site}` : undefined
      const asked = { parent, title, isForPage: true, isUnexpected, signal }
      const path = parent && (await showSaveDialog({ ...asked, defaultPath: basename(download.name) }))
      if (page && !signal.aborted) leaveEmptyPage(page)
      return path
    },
  })
}

/** Settles when the download has begun, and fails with a sentence for the user when it can't. */
export const startDownload = (url: string, own: OwnDownload): Promise<void> =>
  platform.pages.withHiddenPage(own.partition, page => {
    ownDownloads.set(page, own)
    return page.loadAsDownload(url, own.mayFollow)
  })

async function retry(id: string, window: NativeWindow): Promise<DownloadAnswer> {
  const address = history().retryAddress(id)
  if (!address.ok) return address
  await startDownload(address.url, { partition: TAB_PARTITION, window, replaces: id })
  return { ok: true }
}

/** Lets the user choose a place for each download, reports it to a window and keeps its record. */
export async function initialize(): Promise<void> {
  const opener = createOpener(history, shell)
  answerAll('downloadHistory', {
    'dl:list': () => ({ ok: true, items: history().list() }),
    'dl:open': ({ id, token }) => opener.open(id, token),
    'dl:show': opener.show,
    'dl:retry': retry,
    'dl:cancel': id => history().cancel(id),
    'dl:remove': id => history().remove(id),
    'dl:clear': () => history().clearSince(0),
    'dl:clearSince': since => history().clearSince(since),
  })
  handle('cancelDownload', id => void history().cancel(id))
  handle('startFileDrag', async (id, window) => {
    const path = opener.pathToDrag(id)
    if (path) await offerFileForDrag(window, path, `[data-download="${id}"]`)
  })
  neighbours.isDownloading = () => openedHistory?.isRunning() === true
  onQuit(() => withinLimit(openedHistory?.interruptAll(), QUIT_LIMIT))

  const handlers = { mayStart: saveQueue.mayStart, onDownload: downloadHandler }
  await watchDownloads(platform, join(userDataPath, 'downloads'), handlers)
}
