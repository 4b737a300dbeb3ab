import { join } from 'node:path'
import type { Update } from '../../messages/updates.ts'
import { platform } from '../../platform/index.ts'
import { handle } from '../../platform/router.ts'
import { LoadError } from '../../platform/services/resourceLoader.ts'
import type { NativeWindow } from '../../platform/windows/nativeWindow.ts'
import { startDownload } from '../downloads/downloads.ts'
import { settings } from '../settings/settings.ts'
import { appVersion, userDataPath } from '../util/program.ts'
import { requestResource } from '../util/resources.ts'
import { outwaitTyping } from '../windows/attention.ts'
import { firstWindow } from '../windows/createWindow.ts'
import { showMessageBox } from '../windows/dialogs.ts'
import { sendToAllWindows } from '../windows/windows.ts'
import { openUpdateCheck, type UpdateCheck } from './check.ts'
import { availableDialog, currentDialog, errorDialog, OFFER_ANSWERS } from './dialogs.ts'
import { feedUrl, isAllowedUrl, parseFeed } from './feed.ts'

const FIRST_CHECK = 30_000
const HOUR = 3_600_000
const FEED_LIMITS = { time: Number(process.env.CORVELLA_UPDATE_LIMIT) || 15_000, size: 1024 * 1024 }
/** In memory: the installer is fetched without the cookies of any tab, and is in no list. */
const INSTALLER_PARTITION = 'corvella-updates'

let check: UpdateCheck

/** No download site comes with the browser: without an address nothing is asked. */
const configuredAddress = (): string =>
  [process.env.CORVELLA_UPDATE_URL, settings.get('updateUrl')]
    .map(each => String(each ?? '').trim())
    .find(Boolean) ?? ''

function explain(error: unknown): never {
  if (!(error instanceof LoadError)) throw error
  if (error.reason === 'time') throw new Error('The Corvella download site did not answer in time.')
  // The dialog has advice of its own for a site that can't be reached.
  throw error.reason === 'network' ? new Error('', { cause: error }) : error
}

async function fetchLatest(): Promise<Update | undefined> {
  const feed = feedUrl(configuredAddress(), appVersion, settings.get('updateChannel'))
  await platform.helper.proxyInForce()
  const { status, body } = await requestResource(feed, { ...FEED_LIMITS, mayFollow: isAllowedUrl }).catch(
    explain,
  )
  if (status < 200 || status > 299) throw new Error(`The update server answered ${status}.`)
  return parseFeed(JSON.parse(new TextDecoder().decode(body)), feed)
}

function checkByItself(): void {
  if (settings.get('updateNotificationsEnabled') === false || !configuredAddress()) return
  check
    .getAvailableUpdates()
    .catch(error => console.warn('failed to get update info:', error.cause?.message ?? error.message))
}

/** Gives the page that the user wants to see, if any. The installer is only downloaded, never run. */
async function offerUpdate(update: Update, parent: NativeWindow): Promise<string | null> {
  const { downloadUrl, downloadPage, releaseNotes } = update
  const answer = OFFER_ANSWERS[await showMessageBox({ ...availableDialog(update, appVersion), parent })]
  if (answer === 'notes') return releaseNotes ?? downloadPage
  if (answer !== 'download') return null
  if (!downloadUrl) return downloadPage ?? releaseNotes
  await startDownload(downloadUrl, {
    partition: INSTALLER_PARTITION,
    window: parent,
    mayFollow: isAllowedUrl,
  }).catch(error => showMessageBox({ ...errorDialog(error.message, "Couldn't download the update"), parent }))
  return null
}

async function checkNow(parent: NativeWindow): Promise<string | null> {
  const result = await check.checkNow().catch((error: Error) => error)
  // The answer can be a while in coming.
  await outwaitTyping(parent)
  if (parent.isClosed) return null
  if (result && !(result instanceof Error)) return offerUpdate(result, parent)
  await showMessageBox({ ...(result ? errorDialog(result.message) : currentDialog(appVersion)), parent })
  return null
}

/** Asks the update feed, once for all windows, and offers what is newer. */
export function initialize(): void {
  check = openUpdateCheck({
    file: join(userDataPath, 'updates.json'),
    runningVersion: appVersion,
    fetchLatest,
    onChange: update => sendToAllWindows('updates:changed', update),
  })
  handle('updates:stored', () => check.storedUpdate() ?? null)
  handle('updates:checkNow', (_, window) => checkNow(window))
  handle('updates:offer', (_, window) => {
    const update = check.storedUpdate()
    return update ? offerUpdate(update, window) : null
  })

  const delay = process.env.CORVELLA_UPDATE_CHECK_DELAY ?? ''
  firstWindow.then(() => setTimeout(checkByItself, /^\d{1,9}$/.test(delay) ? Number(delay) : FIRST_CHECK))
  setInterval(() => check.isDue() && checkByItself(), HOUR)
}
